// A precompiled header needs a target with a source file; this is that file.

#pragma once

#include "precompiled/standard.h"

#include "engine/base/testing/printed_values.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

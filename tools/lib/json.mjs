// JSON.parse for recipe files, whose failures name file and line.

// Whether the text is wrong in itself, and not merely cut short. Not every message of JSON.parse has a position, so
// the line of a fault is found as the first one at which the file's beginning is wrong.
function isWrong(beginning) {
  try {
    JSON.parse(beginning);
    return false;
  } catch ({ message }) {
    const position = message.match(/at position (\d+)/);
    return position ? Number(position[1]) < beginning.length : !message.includes('Unexpected end');
  }
}

export function parseJson(file, text) {
  try {
    return JSON.parse(text);
  } catch (error) {
    const lines = text.split('\n');
    const index = lines.findIndex((_, last) => isWrong(lines.slice(0, last + 1).join('\n')));
    throw new Error(`${file}:${index < 0 ? lines.length : index + 1}: ${error.message.replace(/\s+/g, ' ')}`);
  }
}

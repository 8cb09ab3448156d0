'use strict';
// Ends the program if there is nothing to run yet, as in a fresh clone. Those in `bin/` load this file first.

const { existsSync } = require('node:fs');
const { dirname, join } = require('node:path');

const root = dirname(__dirname);
if (!existsSync(join(root, 'dist', 'host', 'main.js'))) {
  console.error('Orbanquel Agent is not built yet. Run "npm run build" in %s first.', root);
  process.exit(1);
}

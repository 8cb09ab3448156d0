'use strict';
// Ends the program if this Node.js is too old for it. All commands load this file first, and it is written so that every
// Node.js understands it. Those in `bin/` are no modules, or an old one would fail before it gets here.

var needed = require('../package.json').engines.node.replace('>=', '');
var present = process.versions.node;

if (isOlder(present.split('.'), needed.split('.'))) {
  console.error('Orbanquel Agent needs Node.js %s or later; this is %s (%s).', needed, present, process.execPath);
  console.error('Get a newer one from https://nodejs.org and start again in a new terminal.');
  process.exit(1);
}

function isOlder(version, limit) {
  return Number(version[0]) < Number(limit[0]) || (version[0] === limit[0] && Number(version[1]) < Number(limit[1]));
}

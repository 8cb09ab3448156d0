/**
 * Newer Node.js names a language of its own, American English, which the workbench's texts would follow. Unit tests read
 * them in the language that the workbench has by default, on every Node.js.
 */
Reflect.deleteProperty(globalThis, 'navigator');

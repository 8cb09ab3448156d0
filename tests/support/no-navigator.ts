/**
 * Newer versions of Node.js report American English as their language, and the workbench's texts would follow it.
 * Without `navigator`, unit tests read the texts in the workbench's default language on every version.
 */
Reflect.deleteProperty(globalThis, 'navigator');

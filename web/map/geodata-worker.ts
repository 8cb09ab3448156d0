import { serveKeyedData } from './feature-keys.ts';

/** This file is imported into the map library's worker, where `addProtocol` is a global function. */
serveKeyedData((globalThis as unknown as { addProtocol: Parameters<typeof serveKeyedData>[0] }).addProtocol);

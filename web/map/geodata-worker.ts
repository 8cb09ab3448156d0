import { serveMapData } from './feature-keys.ts';

/** This file is imported into the map library's worker, where `addProtocol` is a global function. */
serveMapData((globalThis as unknown as { addProtocol: Parameters<typeof serveMapData>[0] }).addProtocol);

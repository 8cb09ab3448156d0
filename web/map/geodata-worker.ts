import { serveKeyedData } from './feature-keys.ts';

/** Imported into the worker of the map library, which offers this there. */
serveKeyedData((globalThis as unknown as { addProtocol: Parameters<typeof serveKeyedData>[0] }).addProtocol);

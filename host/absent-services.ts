import type { SessionGeo } from './sessions/session-geo.ts';
import { conflict, Failure } from './util/failure.ts';

/**
 * What stands in the place of services that this build does not have yet. Each one says so as the service itself would
 * for something that it does not know: nothing runs and nothing exists.
 */

/** For a capability that runs programs of its own. */
export const noWork = {
  activeCount: 0,
  async terminateAll(): Promise<void> {},
};

export const noCadEngine = {
  ...noWork,
  async health(): Promise<{ ok: boolean; reason: string }> {
    return { ok: false, reason: 'The CAD engine is not part of this build' };
  },
};

export const noMap: SessionGeo & { validateMessageContexts(): never } = {
  readMessageRefs: () => [],
  recordMessageRefs() {},
  applyGeoMessageRefs: (entries) => [...entries],
  abortSession() {},
  invalidateForEnvelope() {},
  rememberPublishedGeoResource() {},
  snapshot: () => undefined,
  validateMessageContexts() {
    throw conflict('geo_capability_unavailable', 'Geo capability is unavailable for this session.');
  },
};

export const noCanvas = {
  validateContextIds(_session: unknown, [id = '']: readonly string[]): never {
    throw new Failure(`Canvas context not found: ${id}`, { status: 404 });
  },
};

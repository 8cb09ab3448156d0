import { PI_EXECUTABLE } from './config.ts';
import { inspectPiRuntime } from './sessions/pi-runtime.ts';

/** Asked for before anything else is loaded, so that the agent runtime answers while the host is being put together. */
export const piRuntime = inspectPiRuntime(PI_EXECUTABLE);
piRuntime.catch(() => {}); // `startCli` awaits it and reports the failure.

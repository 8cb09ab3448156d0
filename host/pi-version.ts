import { PI_EXECUTABLE } from './config.ts';
import { inspectPiRuntime } from './sessions/pi-runtime.ts';

/** This comes before anything else is loaded, so that the agent runtime can answer while the host is starting. */
export const piRuntime = inspectPiRuntime(PI_EXECUTABLE);
piRuntime.catch(() => {}); // `startCli` awaits it and reports the failure.

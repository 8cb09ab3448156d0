/*
 * Gives the page one object whose calls become requests on named channels, which `bridgeRequests`
 * looks up on the other side. Update states travel the opposite way, pushed through the port to
 * subscribers.
 */
import type { DesktopBridge, UpdateState } from '../contracts/desktop-bridge.ts';
import type { PagePort } from './platform/platform.ts';

/**
 * This function runs in the workbench's page before any other script. It is passed there as text, so it can't use
 * anything outside itself.
 */
export function exposeDesktopBridge(port: PagePort): void {
  // The returned function takes no parameters, so arguments from the page are dropped. `Result` is
  // only a cast; nothing checks the answer at run time.
  const operation =
    <Result>(channel: string) =>
    () =>
      port.request(channel) as Promise<Result>;
  const bridge: DesktopBridge = {
    update: {
      getState: operation('orbanquel:update:getState'),
      check: operation('orbanquel:update:check'),
      download: operation('orbanquel:update:download'),
      install: operation('orbanquel:update:install'),
      subscribe: (listener) => port.subscribe('orbanquel:update:state', (state) => listener(state as UpdateState)),
    },
    window: {
      minimize: operation('orbanquel:window:minimize'),
      toggleMaximize: operation('orbanquel:window:toggle-maximize'),
      isMaximized: operation('orbanquel:window:is-maximized'),
      close: operation('orbanquel:window:close'),
    },
    selectWorkspaceDirectory: operation('orbanquel:workspace:select-directory'),
    // Needs its own function because the address must travel along.
    download: (address) => port.request('orbanquel:download', address) as Promise<string>,
    filePath: (file) => port.filePath(file),
  };
  // Without `writable` or `configurable`, later scripts can neither reassign nor delete the
  // property.
  Object.defineProperty(window, 'orbanquelDesktop', { value: bridge, enumerable: true });
}

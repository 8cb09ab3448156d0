import { type ComponentType, createElement, type ReactNode } from 'react';
import type { DesktopBridge } from '../../contracts/desktop-bridge.ts';
import { SoftwareUpdateSection } from './software-update-section.tsx';
import { UpdateNotice } from './update-notice.tsx';
import { WindowControls } from './window-controls.tsx';

declare global {
  interface Window {
    readonly orbanquelDesktop?: DesktopBridge;
  }
}

/** Views for the desktop application. In a browser they show nothing. */
export const desktopAdapter: {
  readonly windowControls: ReactNode;
  readonly softwareUpdate: ReactNode;
  readonly UpdateNotice: ComponentType<{ onOpen: () => void }>;
  /** Whether views offer to open the host's folders in the system's file manager. */
  readonly nativeActions: boolean;
} = {
  windowControls: createElement(WindowControls),
  softwareUpdate: createElement(SoftwareUpdateSection),
  UpdateNotice,
  nativeActions: true,
};

import type { ReactNode } from 'react';

/** A short status with a light in its colour. */
export function StatusChip({ state, children }: { state: 'ready' | 'attention' | 'disabled'; children: ReactNode }) {
  return (
    <span className="status-chip" data-state={state}>
      {children}
    </span>
  );
}

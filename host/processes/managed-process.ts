/**
 * The record that a workspace keeps of a process working in it, so that a later host knows what may still be running.
 */
export interface RuntimeProcessIntent {
  /** Records the started child with the identity that the system confirms. */
  started(child: { readonly pid?: number | undefined }): Promise<void>;
  stopped(): void;
}

/** Returns the record for a new process if this host holds the workspace of that directory, and nothing otherwise. */
export type ManagedRuntimeProcess = (directory: string | undefined) => RuntimeProcessIntent | undefined;

let managed: ManagedRuntimeProcess = () => undefined;

/**
 * The runtime gate inspects processes, and the runners record theirs with the gate. The gate registers itself here
 * once, so that neither side has to import the other. Until then, no process is recorded.
 */
export function registerManagedRuntimeProcess(operation: ManagedRuntimeProcess): void {
  managed = operation;
}

export function managedRuntimeProcess(directory: string | undefined): RuntimeProcessIntent | undefined {
  return managed(directory);
}

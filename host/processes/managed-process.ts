/** The record that a workspace keeps of one process working in it, so that a later host knows what may still run. */
export interface RuntimeProcessIntent {
  /** Records the started child with the identity that the system confirms. */
  started(child: { readonly pid?: number | undefined }): Promise<void>;
  stopped(): void;
}

/** Gives the intent of a new process in a directory that a workspace runtime of this host holds, else nothing. */
export type ManagedRuntimeProcess = (directory: string | undefined) => RuntimeProcessIntent | undefined;

let managed: ManagedRuntimeProcess = () => undefined;

/**
 * The runtime gate inspects processes and the runners record theirs with the gate: the gate registers here once, so that
 * neither has to know the other. Until then no process is recorded.
 */
export function registerManagedRuntimeProcess(operation: ManagedRuntimeProcess): void {
  managed = operation;
}

export function managedRuntimeProcess(directory: string | undefined): RuntimeProcessIntent | undefined {
  return managed(directory);
}

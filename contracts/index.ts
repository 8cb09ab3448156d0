/** The contract surface for host code. `diagnostics`, `host-protocol`, `pi-rpc` and `run-feedback` are imported directly. */
export * from './canonical-json.ts';
export * from './common.ts';
export * from './diagnostic.ts';
export * from './errors.ts';
export * from './version.ts';

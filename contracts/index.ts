// biome-ignore-all assist/source/organizeImports: foundations first, then the capabilities in the order of their making
/** The contract surface for host code. `diagnostics`, `host-protocol`, `pi-rpc` and `run-feedback` are imported directly. */
export * from './diagnostic.ts';
export * from './version.ts';
export * from './common.ts';
export * from './errors.ts';
export * from './session.ts';
export * from './workspace.ts';
export * from './workspace-migration.ts';
export * from './geo.ts';
export * from './geo-layers.ts';
export * from './geo-interaction.ts';
export * from './citation.ts';
export * from './bridge.ts';
export * from './capabilities.ts';
export * from './attachments.ts';
export * from './session-profile.ts';
export * from './session-plan.ts';
export * from './video-time.ts';
export * from './video.ts';
export * from './canvas.ts';
export * from './canvas-cad.ts';
export * from './canvas-document.ts';
export * from './canvas-media.ts';

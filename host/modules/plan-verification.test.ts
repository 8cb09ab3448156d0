import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { parseResolvedSessionPlanStructured, type ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { AssetResolver } from '../asset-resolver.ts';
import { ModuleRegistry } from './module-registry.ts';
import { ensureSessionModuleTrust, ModuleTrustStore } from './module-trust.ts';
import { SessionAssembler } from './session-assembly.ts';

/**
 * Plans written by released versions, with every module that was included at the time. Users have such plans in their
 * conversations, so never change these files. If this test fails, an update would prevent those conversations from
 * continuing. A renamed entry must therefore remain available under its old name too.
 */
const RELEASED = fileURLToPath(new URL('released-plans', import.meta.url));
const MODULES = fileURLToPath(new URL('../../modules', import.meta.url));

const { version: platformVersion } = JSON.parse(readFileSync(join(MODULES, '..', 'package.json'), 'utf8'));
const manifests = ['capabilities', 'official']
  .flatMap((kind) => readdirSync(join(MODULES, kind)).map((name) => join(MODULES, kind, name, 'manifest.json')))
  .filter((path) => existsSync(path));

test.each(readdirSync(RELEASED))('the conversations that began with %s go on', async (file) => {
  const workspace = temporaryFolder();
  const written = JSON.parse(readFileSync(join(RELEASED, file), 'utf8')) as ResolvedSessionPlan;
  const { value: plan, diagnostics } = parseResolvedSessionPlanStructured({ ...written, workspace });
  if (!plan) throw new Error(JSON.stringify(diagnostics));
  const registry = new ModuleRegistry(platformVersion).load(
    manifests.map((manifestPath) => ({ manifestPath, origin: 'builtin' })),
  );
  const assembler = new SessionAssembler(registry, new AssetResolver(registry), platformVersion, {}, {});
  const verified = await assembler.verify(plan, workspace);
  const nobodyIsAsked = new ModuleTrustStore(join(workspace, 'trust.json'), async () => false);
  await ensureSessionModuleTrust(verified, manifests, nobodyIsAsked);
  expect(verified.modules.every(({ packageRoot }) => packageRoot.startsWith(MODULES))).toBe(true);
});

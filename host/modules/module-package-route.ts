import { realpathSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { asRecord } from '../../contracts/common.ts';
import type { ModuleManifest } from '../../contracts/module.ts';
import type { RpcResponse } from '../../contracts/rpc.ts';
import type { RouteContext, ServerRouter } from '../http/router.ts';
import { type ConversationAccess, resolveServiceSession } from '../sessions/conversation-access.ts';
import { Failure } from '../util/failure.ts';
import { isSamePath, isWithin } from '../util/path.ts';
import { readManifest } from './manifest-file.ts';
import { validateModulePackage } from './package-validation.ts';
import type { ValidateToolRequest } from './tool-requests.ts';

/**
 * Lets an agent hand over a module package that it made in its task directory. The package is only read here; it is installed
 * by the same command that the user has, with the same question to the user.
 */

const MODULE_ID = 'com.orbanquel.module-authoring';

export interface ModulePackageRouteServices extends ConversationAccess {
  validateToolRequest: ValidateToolRequest;
  handleRpc(body: unknown): Promise<RpcResponse>;
}

export function registerModulePackageRoute(router: ServerRouter<ModulePackageRouteServices>): void {
  router.post('/api/internal/modules/package', handleModulePackage);
}

async function handleModulePackage({ req, res, deps }: RouteContext<ModulePackageRouteServices>): Promise<void> {
  try {
    const body = await deps.readBody(req);
    const session = resolveServiceSession(res, body, deps, 'moduleAuthoring');
    if (!session) return;
    const { packagePath, action } = await deps.validateToolRequest(MODULE_ID, body);
    const toolCallId = asRecord(body)?.toolCallId;
    const { packageRoot, manifest } = await inspectTaskModule(session.cwd, packagePath);
    const { id, version, entrypoints, dependencies } = manifest;
    if (action === 'inspect') {
      const entries = entrypoints;
      deps.json(res, 200, { action, id, version, entries, dependencies, codeExecuted: false, toolCallId });
      return;
    }
    const { success, error } = await deps.handleRpc({ type: 'install_module', sourcePath: packageRoot });
    if (!success) throw new Failure(error || 'Module installation was not accepted');
    const next = 'Create a new task to use the installed module. This task retains its frozen module plan.';
    deps.json(res, 200, { action: 'install', id, version, installed: true, next, toolCallId });
  } catch (error) {
    const refusal = { code: 'module_package_failed', phase: 'package', commit: 'not_started' };
    deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error), ...refusal });
  }
}

/** The package of a task, checked as before an installation. None of its code runs. */
export async function inspectTaskModule(
  directory: string,
  packagePath: unknown,
): Promise<{ packageRoot: string; manifest: ModuleManifest }> {
  if (typeof packagePath !== 'string' || packagePath.trim() === '' || isAbsolute(packagePath)) {
    throw new Failure('packagePath must be a task-relative package directory');
  }
  const root = realpathSync(directory);
  const packageRoot = realpathSync(resolve(root, packagePath));
  if (!isWithin(root, packageRoot) || isSamePath(root, packageRoot)) {
    throw new Failure('Module package must be inside the current task');
  }
  const manifest = readManifest(join(packageRoot, 'manifest.json'));
  await validateModulePackage(packageRoot, manifest);
  return { packageRoot, manifest };
}

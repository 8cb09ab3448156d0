import { realpathSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import type { ModuleManifest } from '../../contracts/module.ts';
import type { RpcResponse } from '../../contracts/rpc.ts';
import { Failure } from '../../node/failure.ts';
import { isSamePath, isWithin } from '../../node/path.ts';
import type { ServerRouter } from '../http/router.ts';
import { registerToolRoute, type ToolRouteServices } from '../sessions/tool-route.ts';
import { readManifest } from './manifest-file.ts';
import { validateModulePackage } from './package-validation.ts';

/**
 * Lets an agent hand over a module package that it created in its task directory. The package is only read here. It is
 * installed by the same command that the user has, with the same question to the user.
 */

export interface ModulePackageRouteServices extends ToolRouteServices {
  handleRpc(body: unknown): Promise<RpcResponse>;
}

/** Only new workspaces choose the module by themselves. The names are those of the workbench. */
const AFTER_INSTALLATION =
  'Create a new task to use the installed module. This task retains its frozen module plan. ' +
  'In an existing workspace, the user first selects the module and this version: "⋯" beside the name of the workspace, ' +
  'then "Edit new conversation defaults" (编辑新会话默认配置).';

export function registerModulePackageRoute(router: ServerRouter<ModulePackageRouteServices>): void {
  // Whatever the failed step reports, nothing was installed.
  const failure = { code: 'module_package_failed', phase: 'package', commit: 'not_started' } as const;
  registerToolRoute(router, 'modules/package', {
    service: 'moduleAuthoring',
    failure,
    failureDetails: () => failure,
    async run({ deps, session, input }) {
      const { packageRoot, manifest } = await inspectTaskModule(session.cwd, input.packagePath);
      const { id, version, entrypoints, dependencies } = manifest;
      if (input.action === 'inspect') {
        return { action: 'inspect', id, version, entries: entrypoints, dependencies, codeExecuted: false };
      }
      const { success, error } = await deps.handleRpc({ type: 'install_module', sourcePath: packageRoot });
      if (!success) throw new Failure(error || 'Module installation was not accepted');
      return { action: 'install', id, version, installed: true, next: AFTER_INSTALLATION };
    },
  });
}

/** Reads the package of a task with the checks that precede an installation. None of its code runs. */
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

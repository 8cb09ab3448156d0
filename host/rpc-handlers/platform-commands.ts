import { answering, type RpcHandlerTable } from './rpc-command.ts';

/** The commands for the host itself: its login, its modules and its folders on this machine. */

export interface AuthCommandServices {
  /** Whether a user and a password are configured. */
  isConfigured: boolean;
  /** Why the login can't be switched off. Absent if it can. */
  requirement: string | undefined;
  isEnabled(): boolean;
  /** Switches the login on or off, for the running host and for the next start. */
  setEnabled(isEnabled: boolean): void;
  /** Tells every client about the new state of the switch. */
  notifyChanged(isEnabled: boolean): void;
  /** Makes everybody log in who didn't have to before. */
  disconnectClients(): void;
}

export function createAuthRpcHandlers(services: AuthCommandServices): RpcHandlerTable {
  const { isConfigured, requirement } = services;
  return {
    get_auth: { handle: (_, reply) => reply.success({ configured: isConfigured, enabled: services.isEnabled() }) },
    set_auth: {
      handle(command, reply) {
        if (!isConfigured) {
          return reply.failure('No credentials configured. Set brelk.user and brelk.pass in settings.json');
        }
        const enabled = command.enabled === true;
        if (!enabled && requirement) return reply.failure(requirement);
        const wasEnabled = services.isEnabled();
        services.setEnabled(enabled);
        services.notifyChanged(enabled);
        if (enabled && !wasEnabled) services.disconnectClients();
        return reply.success({ enabled });
      },
    },
  };
}

export interface PlatformCommandServices {
  overview(sessionId: string | undefined): Promise<object> | object;
  /** Throws if nobody is sitting at this machine. */
  openModuleDirectory(moduleId: string): Promise<void>;
  openLogsDirectory(): Promise<void>;
}

export function createPlatformRpcHandlers(services: PlatformCommandServices): RpcHandlerTable {
  return {
    get_platform_overview: {
      handle: async ({ sessionId }, reply) => reply.success(await services.overview(sessionId)),
    },
    open_module_directory: answering(({ moduleId }) => {
      if (!moduleId) throw new Error('moduleId is required');
      return services.openModuleDirectory(moduleId);
    }),
    open_logs_directory: {
      async handle(_, reply) {
        await services.openLogsDirectory();
        return reply.success();
      },
    },
  };
}

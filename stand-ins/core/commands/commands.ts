import { commandRoutes } from '../../../core-contracts/commands/routes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { Account } from '../server/accounts.ts';
import { notFound, ok, type Reply, serve } from '../server/handlers.ts';

/** Plans the commands of one subject, and carries them out. */
export interface CommandOwner {
  /** What the hydrate of a command says; null for a command of somebody else's. */
  hydrate(commandId: string, account: Account): JsonRecord | null;
  /** The person has confirmed its plan. A second time changes nothing. */
  confirmed(commandId: string): void;
  cancelled(commandId: string): void;
}

/** Finds who a command belongs to. */
export function openCommands() {
  const owners: CommandOwner[] = [];
  return {
    join: (owner: CommandOwner): void => void owners.push(owner),
    ownerOf: (commandId: string, account: Account) =>
      owners.find(owner => owner.hydrate(commandId, account) !== null) ?? null,
  };
}

export function commandHandlers({ accounts, approvals, commands }: Core) {
  return serve(commandRoutes, accounts.signedIn, {
    confirm(request): Reply {
      const { commandId } = request.values;
      const reply = approvals.decide(request.body['confirmationId'] ?? request.body['planId'], request);
      const owner = commands.ownerOf(commandId, request.account);
      if (reply.status !== 200 || !owner) return reply;
      owner.confirmed(commandId);
      return ok({ command: owner.hydrate(commandId, request.account)?.['command'] });
    },
    cancel({ values, account }) {
      const owner = commands.ownerOf(values.commandId, account);
      owner?.cancelled(values.commandId);
      return owner ? ok({ command: owner.hydrate(values.commandId, account)?.['command'] }) : notFound('command');
    },
    hydrate({ values, account }) {
      const hydrate = commands.ownerOf(values.commandId, account)?.hydrate(values.commandId, account);
      return hydrate ? ok({ hydrate }) : notFound('command');
    },
  });
}

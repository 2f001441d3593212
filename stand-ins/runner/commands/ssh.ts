/** Signs in on a server, as `ssh lena@club.example` does. The only wrong password is “wrong”: then it asks again. */
import { LOCAL_RUNNER_SSH_SECRET_CHANNEL_CAPABILITY } from '../../../core-contracts/runner/approvals/approvalKinds.ts';
import { approvalsOf } from '../approvals/approvals.ts';
import { hex } from '../proofs.ts';
import type { Runner, Subject } from '../runner.ts';

const SERVER = /\bssh (\w+)@([\w.-]+)/;

/** By the token of the question. */
const asked = new Map<string, (secret: string) => void>();

/** What the server says, or null where the command names none. Nothing is reached: it is made up here. */
export async function signInOnServer(runner: Runner, command: string, rootId: string, runId: string) {
  const [, username, host] = SERVER.exec(command) ?? [];
  if (!username || !host) return null;
  const approvals = approvalsOf(runner);
  for (let again = {}; ; again = { prompt: 'Permission denied, please try again.' }) {
    const secretToken = hex(16);
    const ssh = { host, port: 22, username, secretKind: 'password', secretToken, ...again };
    const question = { kind: 'ssh_credential' as const, rootId, runId, subject: { summary: command, ssh } };
    const { approvalId, answer } = approvals.put(question);
    const given = new Promise<string>(resolve => asked.set(secretToken, resolve));
    const secret = await Promise.race([given, answer.then(() => null)]);
    asked.delete(secretToken);
    if (secret === null) return { exitCode: 255, stdout: '' };
    approvals.end(approvalId, true, 'user');
    if (secret !== 'wrong') return { exitCode: 0, stdout: `Welcome to ${host}\n` };
  }
}

export const sshMethods: Subject = runner => {
  runner.announce(LOCAL_RUNNER_SSH_SECRET_CHANNEL_CAPABILITY);
  return {
    'host.secret.provide'({ token, secret }) {
      const take = asked.get(String(token));
      take?.(String(secret));
      return { accepted: take !== undefined };
    },
  };
};

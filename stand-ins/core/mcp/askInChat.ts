/** `/connector echo Hello` in a chat: calls a tool that the person has allowed. */
import type { Core } from '../core.ts';
import type { CreateRequest } from '../runs/createRequest.ts';
import { reach } from './reaching.ts';

export function askConnector(core: Core, { runId, userText }: CreateRequest, userId: string): void {
  const { connectors, runs, accounts } = core;
  const report = (told: object) => runs.reported(runId, JSON.stringify(told));
  const [, named = '', words = ''] = /^\/\S+\s+(\S+)\s*([\s\S]*)$/.exec(userText) ?? [];
  const account = accounts.get(userId);
  const all = account ? connectors.of(account).filter(one => one.lifecycle === 'active' && !one.isPlayed) : [];
  const offering = named === '' ? all : all.filter(one => one.listed?.tools.some(({ name }) => name === named));
  const allowed = (one: (typeof all)[number]) => Object.keys(connectors.grantFor(one)?.toolClasses ?? {});
  const found = offering.find(one => (named === '' ? allowed(one).length > 0 : allowed(one).includes(named)));
  const connector = found ?? offering[0];
  if (!connector) return void report({ notAsked: 'none' });
  const { displayName: name } = connector.config;
  if (!found) {
    const notAsked = connector.status === 'needs_auth' ? 'sign_in' : 'not_allowed';
    return void report({ notAsked, name, tool: named });
  }

  const stopping = new AbortController();
  const tool = named || allowed(found)[0]!;
  const stopFollowing = runs.follow(runId, frame => {
    if (frame === null) stopping.abort();
  });
  const ask = (question: object) => report({ question });
  void reach(core, found, { kind: 'call', tool, words }, { runId, ask, signal: stopping.signal }).then(answer => {
    stopFollowing();
    report({ name, ...answer });
  });
}

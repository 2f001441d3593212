/** What the assistant keeps to in a project. */
import { projectRuleRoutes } from '../../../core-contracts/projects/routes.ts';
import type { Core } from '../core.ts';
import { type AskedByUser, iso } from '../server/accounts.ts';
import { notFound, ok, type Reply, refuse, serve } from '../server/handlers.ts';
import { NOTHING, type Project, sha256 } from './projects.ts';

const AGENTS = 'AGENTS.md';
const CLAUDE = 'CLAUDE.md';
const IMPORT = '@AGENTS.md';

export function projectRuleHandlers({ accounts, projects, records, clock }: Core) {
  const entries = records.listed<{ date: string; text: string }[]>('project-rules');
  const source = { ...NOTHING, domain: 'veskbrell_rules' };

  const inProject =
    <R extends AskedByUser & { values: { projectId: string } }>(work: (project: Project, request: R) => Reply) =>
    (request: R) => {
      const project = projects.get(request.values.projectId, request.account.userId);
      return project ? work(project, request) : notFound('project_workspace');
    };
  const told = (projectId: string) => (entries.get(projectId) ?? []).map(one => ({ ...one, sha256: sha256(one.text) }));
  const answer = ({ projectId }: Project) =>
    ok({ location: 'cloud', source: 'mirror', path: null, entries: told(projectId) });
  const parts = (project: Project) =>
    [AGENTS, CLAUDE].flatMap(path => {
      const text = projects.textOf(project, path);
      const kind = path === AGENTS ? 'agents' : 'claude';
      return text === null ? [] : [{ layer: 'project', kind, path, sha256: sha256(text), truncated: false, text }];
    });
  const changed = (project: Project, change: (held: { date: string; text: string }[]) => typeof held | null) => {
    const next = change(entries.get(project.projectId) ?? []);
    if (!next) return refuse(404, 'project_rule_not_found', 'There is no such rule.');
    entries.put(project.projectId, next);
    return answer(project);
  };
  const textOf = ({ body }: AskedByUser) => String(body['text']);

  return serve(projectRuleRoutes, accounts.signedIn, {
    rules: inProject(project => {
      const files = parts(project).map(({ text, ...file }) => ({ ...file, bytes: Buffer.byteLength(text) }));
      const claude = projects.textOf(project, CLAUDE);
      const rules = { location: 'cloud', files, skipped: [], mirror: { entries: told(project.projectId).length } };
      return ok({ rules: { ...rules, claudeMdWithoutAgentsImport: claude !== null && !claude.includes(IMPORT) } });
    }),
    preview: inProject(project => {
      const all = [
        ...parts(project).map(({ text }) => text),
        ...told(project.projectId).map(({ text }) => `- ${text}`),
      ];
      const text = all.join('\n\n');
      return ok({ preview: { location: 'cloud', text, sha256: sha256(text), parts: parts(project), skipped: [] } });
    }),
    memory: {
      GET: inProject(answer),
      POST: inProject((project, request) =>
        changed(project, held => [...held, { date: iso(clock.now()).slice(0, 10), text: textOf(request) }]),
      ),
    },
    entry: {
      PATCH: inProject((project, request) =>
        changed(project, held => {
          const at = held.findIndex(one => sha256(one.text) === request.values.ruleEntry);
          return at < 0 ? null : held.with(at, { ...held[at]!, text: textOf(request) });
        }),
      ),
      DELETE: inProject((project, request) =>
        changed(project, held => held.filter(one => sha256(one.text) !== request.values.ruleEntry)),
      ),
    },
    claudeAgentsImport: inProject(project => {
      const text = projects.textOf(project, CLAUDE) ?? '';
      const content = Buffer.from(text.includes(IMPORT) ? text : `${IMPORT}\n\n${text}`);
      projects.commit(project, [{ relativePath: CLAUDE, content, source }]);
      return ok();
    }),
  });
}

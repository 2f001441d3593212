/** What the assistant keeps to in a project. */
import { projectRuleRoutes } from '../../../core-contracts/projects/routes.ts';
import type { Core } from '../core.ts';
import { type AskedByUser, iso } from '../server/accounts.ts';
import { notFound, ok, type Reply, refuse, serve } from '../server/handlers.ts';
import { NOTHING, type Project, sha256 } from './projects.ts';

const AGENTS = 'AGENTS.md';
const CLAUDE = 'CLAUDE.md';
const IMPORT = '@AGENTS.md';
/** Of a longer file the beginning is read. */
const FILE_CHARS = 20_000;

export function projectRuleHandlers({ accounts, deviceFolders, projects, records, clock }: Core) {
  const entries = records.listed<{ date: string; text: string }[]>('project-rules');
  const source = { ...NOTHING, domain: 'veskbrell_rules' };

  const notHere = () =>
    refuse(409, 'project_rules_device_write', 'The rules of this project are changed in its folder.');
  /** `onDevice` answers for a project whose files are on one computer alone. */
  const inProject =
    <R extends AskedByUser & { values: { projectId: string } }>(
      work: (project: Project, request: R) => Reply,
      onDevice: (projectId: string) => Reply = notHere,
    ) =>
    (request: R) => {
      const { projectId } = request.values;
      const { userId } = request.account;
      const project = projects.get(projectId, userId);
      if (project) return work(project, request);
      const isOnDevice = deviceFolders
        .all()
        .some(one => one.userId === userId && !one.revokedAt && one.binding.projectId === projectId);
      return isOnDevice ? onDevice(projectId) : notFound('project_workspace');
    };
  const told = (projectId: string) => (entries.get(projectId) ?? []).map(one => ({ ...one, sha256: sha256(one.text) }));
  const entriesOf = (location: 'cloud' | 'device') => (projectId: string) =>
    ok({ location, source: 'mirror', path: null, entries: told(projectId) });
  const answer = ({ projectId }: Project) => entriesOf('cloud')(projectId);
  const parts = (project: Project) =>
    [AGENTS, CLAUDE].flatMap(path => {
      const whole = projects.textOf(project, path);
      if (whole === null) return [];
      const kind = path === AGENTS ? 'agents' : 'claude';
      const text = whole.slice(0, FILE_CHARS);
      return [{ layer: 'project', kind, path, sha256: sha256(whole), truncated: text !== whole, text }];
    });
  const changed = (project: Project, change: (held: { date: string; text: string }[]) => typeof held | null) => {
    const next = change(entries.get(project.projectId) ?? []);
    if (!next) return refuse(404, 'project_rule_not_found', 'There is no such rule.');
    entries.put(project.projectId, next);
    return answer(project);
  };
  const textOf = ({ body }: AskedByUser) => String(body['text']);

  return serve(projectRuleRoutes, accounts.signedIn, {
    rules: inProject(
      project => {
        const files = parts(project).map(({ text, ...file }) => ({ ...file, bytes: Buffer.byteLength(text) }));
        const claude = projects.textOf(project, CLAUDE);
        const rules = { location: 'cloud', files, skipped: [], mirror: { entries: told(project.projectId).length } };
        return ok({ rules: { ...rules, claudeMdWithoutAgentsImport: claude !== null && !claude.includes(IMPORT) } });
      },
      projectId => ok({ rules: { location: 'device', skipped: [], mirror: { entries: told(projectId).length } } }),
    ),
    preview: inProject(
      project => {
        const all = [
          ...parts(project).map(({ text }) => text),
          ...told(project.projectId).map(({ text }) => `- ${text}`),
        ];
        const text = all.join('\n\n');
        return ok({ preview: { location: 'cloud', text, sha256: sha256(text), parts: parts(project), skipped: [] } });
      },
      () => ok({ preview: { location: 'device', text: null, sha256: null, parts: [], skipped: [] } }),
    ),
    memory: {
      GET: inProject(answer, entriesOf('device')),
      POST: inProject((project, request) =>
        changed(project, held => {
          const text = textOf(request);
          // A rule is known by its text.
          return held.some(one => one.text === text) ? held : [...held, { date: iso(clock.now()).slice(0, 10), text }];
        }),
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

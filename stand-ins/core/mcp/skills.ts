/** Skills: those of this Core, those of a person, and those in folders of their computers. */
import { kernelSkillRoutes } from '../../../core-contracts/mcp/skillRoutes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { iso } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import { sha256 } from './offeredTools.ts';

interface Skill {
  userId: string;
  name: string;
  description: string;
  digest: string;
  root: string;
  path: string;
  missing: string[];
}

const BUILT_IN = [
  ['letters', 'Writes letters in the tone that fits'],
  ['tables-and-charts', 'Makes tables and charts of numbers'],
] as const;

export const skillsOffFor = ({ skillsOff }: Core, userId: string) => skillsOff.get(userId) ?? [];
export function switchSkill(core: Core, userId: string, name: string, enabled: unknown) {
  const others = skillsOffFor(core, userId).filter(one => one !== name);
  core.skillsOff.put(userId, enabled === true ? others : [...others, name]);
}

export function skillHandlers(core: Core) {
  const { accounts, records, connectors, clock } = core;
  const skills = records.listed<Skill>('skills');
  const seeded = records.listed<{ seeded: true }>('skills-seeded');
  const keyOf = ({ userId, name, root }: Pick<Skill, 'userId' | 'name' | 'root'>) => `${userId} ${root} ${name}`;
  const put = (skill: Skill) => skills.put(keyOf(skill), skill);

  const own = (userId: string, name: string, description: string): Skill => ({
    userId,
    name,
    description,
    digest: sha256([name, description]),
    root: 'user',
    path: `user/${name}`,
    missing: [],
  });

  function of({ userId, madeUp, admin }: { userId: string; madeUp: boolean; admin: boolean }): Skill[] {
    if (madeUp && !admin && !seeded.get(userId)) {
      seeded.put(userId, { seeded: true });
      put(own(userId, 'minutes-of-a-meeting', 'Writes the minutes of a meeting from notes'));
      put({
        ...own(userId, 'club-newsletter', 'Makes the newsletter of the club'),
        root: 'project_agents',
        path: 'local_root_club:.agents/skills/club-newsletter',
        missing: ['pictures'],
      });
    }
    const builtIn = BUILT_IN.map(([name, description]) => ({
      ...own(userId, name, description),
      root: 'builtin',
      path: `builtin/${name}`,
    }));
    return [...skills.all().filter(one => one.userId === userId), ...builtIn];
  }

  const entryOf = (skill: Skill): JsonRecord => {
    const { userId, name, description, digest, root, path, missing } = skill;
    const isOnDevice = root.startsWith('project');
    const deviceId = isOnDevice ? connectors.deviceOf(userId) : null;
    const enabled = !skillsOffFor(core, userId).includes(name);
    const isReady = missing.length === 0;
    return {
      record: {
        v: 1,
        name,
        description,
        digest,
        origin: root === 'builtin' ? 'builtin' : 'user',
        root,
        path,
        deviceId,
        license: null,
        compatibility: null,
        requires: { bins: missing, python: [], node: [] },
        unsupportedFields: [],
        allowedToolsHint: [],
        validation: { result: 'valid', issues: [] },
        shadowedBy: null,
      },
      states: [
        ...['installed', ...(enabled ? ['enabled'] : [])],
        ...(isOnDevice ? [isReady ? 'device_runnable' : 'deps_not_ready'] : []),
      ],
      readiness: isOnDevice
        ? {
            v: 1,
            skill: { name, digest },
            deviceId,
            state: isReady ? 'ready' : 'missing_deps',
            missing: missing.map(one => ({ kind: 'bin', name: one })),
            checkedAt: iso(clock.now()),
          }
        : null,
      enabled,
      location: isOnDevice ? { kind: 'device', deviceId } : { kind: 'core' },
      editable: root !== 'builtin',
    };
  };

  return serve(kernelSkillRoutes, accounts.signedIn, {
    list: {
      GET: ({ account }) => ok({ skills: of(account).map(entryOf), devices: [] }),
      PUT({ account, body }) {
        const { name, skillMarkdown, expectedDigest, scope } = body;
        const description = /^description: *(.*)$/m.exec(String(skillMarkdown))?.[1] ?? '';
        if (!String(skillMarkdown).includes(`\nname: ${String(name)}\n`)) {
          const details = { issues: ['name_mismatch'] };
          return refuse(400, 'skill_invalid', 'This skill is not valid.', { details });
        }
        const root = scope === 'project' ? 'project_agents' : 'user';
        const held = skills.get(keyOf({ userId: account.userId, name: String(name), root }));
        if (held && held.digest !== expectedDigest) {
          return refuse(409, 'skill_changed', 'This skill has changed in the meantime.');
        }
        const made = own(account.userId, String(name), description.replace(/^"|"$/g, ''));
        const digest = sha256(skillMarkdown);
        put({
          ...made,
          digest,
          root,
          ...(scope === 'project' && { path: `local_root_club:.agents/skills/${made.name}` }),
        });
        return ok();
      },
    },
    userSkill({ account, values: { skillName: name } }) {
      const key = keyOf({ userId: account.userId, name, root: 'user' });
      if (!skills.get(key)) return notFound('skill');
      skills.delete(key);
      return ok();
    },
    policy({ account, values: { skillName: name }, body }) {
      if (!of(account).some(skill => skill.name === name)) return notFound('skill');
      switchSkill(core, account.userId, name, body['enabled']);
      return ok();
    },
    copyToProject({ account, values: { skillName: name } }) {
      const skill = of(account).find(one => one.name === name && one.root === 'builtin');
      if (!skill) return notFound('skill');
      put({ ...skill, root: 'project_agents', path: `local_root_club:.agents/skills/${name}` });
      return ok();
    },
  });
}

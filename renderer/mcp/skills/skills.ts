/** The person's skills, as Core keeps them, and what can be done with them. */
import {
  type KernelSkillEntry,
  type KernelSkillList,
  readKernelSkillList,
  sortKernelSkillEntries,
} from '../../../core-adapter/mcp/skillRecords.ts';
import { buildKernelSkillCopyRequest, type SkillWriteRequestV1 } from '../../../core-adapter/mcp/skillWrites.ts';
import { kernelSkillRoutes as routes } from '../../../core-contracts/mcp/skillRoutes.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { part } from '../../page/answers.ts';
import { useSwitches } from '../../page/useSwitches.ts';
import { api } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { createFollowedAnswer, lookedAnswer } from '../catalog/followed.ts';

const ask = (path: string, method = 'GET', body?: unknown) =>
  api.core.kernelSkillsRequest(path, { method, ...(body !== undefined && { body }) });

export const skillCatalog = createFollowedAnswer<KernelSkillList>(async () =>
  lookedAnswer(
    await part(ask(routes.list.path()), ({ payload }) => {
      const read = readKernelSkillList(payload);
      return read && { ...read, skills: sortKernelSkillEntries(read.skills) };
    }),
  ),
);

/** Several places may have a skill of one name. */
export const keyOf = ({ record: { root, path, name } }: KernelSkillEntry): string => `${root} ${path} ${name}`;
export const useSkill = (key: unknown): KernelSkillEntry | undefined =>
  useStore(skillCatalog, ({ answer }) => answer?.skills.find(one => keyOf(one) === key));

/** `minutes-of-a-meeting` as a person writes it. */
export function titleOf(name: string): string {
  const words = name.replaceAll('-', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

const { changing } = skillCatalog;
/** By the names of the skills: one switch holds for all of a name. */
export const useSkillSwitches = () =>
  useSwitches(skillCatalog.use(), {
    read: ({ skills }) => Object.fromEntries(skills.map(({ record: { name }, enabled }) => [name, enabled])),
    save: (skillName, enabled) => ask(routes.policy.path({ skillName }), 'PUT', { enabled }),
  });
export const removeSkill = (skill: KernelSkillEntry) =>
  changing(
    ask(routes.userSkill.path({ skillName: skill.record.name }), 'DELETE'),
    ({ skills }) => !skills.some(one => keyOf(one) === keyOf(skill)),
  );
/** Those of a name that are no part of VeskBrell, with the state of their text. */
const ownVersions = (read: KernelSkillList | null, skillName: string) =>
  (read?.skills ?? [])
    .filter(({ record: { name, origin } }) => name === skillName && origin !== 'builtin')
    .map(one => `${keyOf(one)} ${one.record.digest}`);
/** Where the answer is lost, a text that came to be there since is the one that was written. */
function writing(skillName: string, scope: SkillWriteRequestV1['scope'], request: Promise<IpcAnswer>) {
  const before = ownVersions(skillCatalog.get().answer, skillName);
  return changing(request, now => {
    if (ownVersions(now, skillName).some(one => !before.includes(one))) return true;
    // Core hears later of what lies in a folder.
    return scope === 'project' ? null : false;
  });
}
export const writeSkill = (body: SkillWriteRequestV1) =>
  writing(body.name, body.scope, ask(routes.list.path(), 'PUT', body));
export async function copySkill(skillName: string, bindingId: string) {
  const body = buildKernelSkillCopyRequest({ bindingId });
  if (!body) return { success: false as const, code: 'request_invalid' };
  return writing(skillName, 'project', ask(routes.copyToProject.path({ skillName }), 'POST', body));
}

/** Only those that Core keeps for the person can be deleted here: others lie in a folder of theirs. */
export const isRemovable = ({ record, location, editable }: KernelSkillEntry): boolean =>
  editable && location.kind === 'core' && record.origin !== 'builtin';

/** The person's skills, as Core keeps them, and what can be done with them. */
import {
  type KernelSkillEntry,
  type KernelSkillList,
  readKernelSkillList,
  sortKernelSkillEntries,
} from '../../../core-adapter/mcp/skillRecords.ts';
import { buildKernelSkillCopyRequest } from '../../../core-adapter/mcp/skillWrites.ts';
import { kernelSkillRoutes as routes } from '../../../core-contracts/mcp/skillRoutes.ts';
import { part } from '../../page/answers.ts';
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
export const switchSkill = (skillName: string, enabled: boolean) =>
  changing(ask(routes.policy.path({ skillName }), 'PUT', { enabled }));
export const removeSkill = (skillName: string) => changing(ask(routes.userSkill.path({ skillName }), 'DELETE'));
export const writeSkill = (body: unknown) => changing(ask(routes.list.path(), 'PUT', body));
export async function copySkill(skillName: string, bindingId: string) {
  const body = buildKernelSkillCopyRequest({ bindingId });
  if (!body) return { success: false as const, code: 'request_invalid' };
  return changing(ask(routes.copyToProject.path({ skillName }), 'POST', body));
}

/** Only those that Core keeps for the person can be deleted here: others lie in a folder of theirs. */
export const isRemovable = ({ record, location, editable }: KernelSkillEntry): boolean =>
  editable && location.kind === 'core' && record.origin !== 'builtin';

/** Core's routes about skills, and what is written to them. */
import { exact, list, optional, where } from '../../shared/reading/read.ts';
import { bool, code, digest, like, oneOf, text } from '../../shared/reading/values.ts';
import { ID_FORMS } from '../ids.ts';
import { routes } from '../routes.ts';

/** `kernel_skills_off` while Core has them switched off. */
export const kernelSkillRoutes = routes('gateway', {
  list: { methods: ['GET', 'PUT'], path: '/v1/agent-kernel/skills' },
  // Before the policy: a skill of the person may be called "policy".
  userSkill: { methods: ['DELETE'], path: '/v1/agent-kernel/skills/user/:skillName' },
  policy: { methods: ['PUT'], path: '/v1/agent-kernel/skills/:skillName/policy' },
  copyToProject: { methods: ['POST'], path: '/v1/agent-kernel/skills/builtin/:skillName/copy-to-project' },
});

/** What the assistant could use in a conversation. Core has it while its agent kernel is on. */
export const kernelToolRoutes = routes('gateway', {
  catalog: {
    methods: ['GET'],
    path: '/v1/kernel/tool-catalog',
    needs: { conversationId: /^[A-Za-z0-9_.:-]{1,512}$/ },
  },
});

/** The last two are assumed. */
export const KERNEL_SKILL_WRITE_LIMITS = Object.freeze({
  skillMarkdownBytes: 64 * 1024,
  writeFiles: 32,
  filePath: 300,
  writeFileBytes: 256 * 1024,
  writeTotalBytes: 1024 * 1024,
  inventoryIssues: 200,
});
const LIMITS = KERNEL_SKILL_WRITE_LIMITS;

export const skillName = like(ID_FORMS.skillName, 64);
/** It names a file below the skill's folder. */
const skillFilePath = where(
  like(/^[A-Za-z0-9_. /-]+$/, LIMITS.filePath),
  path => !path.startsWith('/') && !path.split('/').includes('..'),
);
const bindingId = code(200);
const projectDir = oneOf(['agents', 'claude']);

export const skillCopyBody = exact({ bindingId, projectDir: optional(projectDir) });
export const skillWriteBody = exact({
  scope: oneOf(['project', 'user']),
  name: skillName,
  skillMarkdown: text(LIMITS.skillMarkdownBytes),
  files: optional(list(exact({ path: skillFilePath, content: text(LIMITS.writeFileBytes, 0) }), LIMITS.writeFiles)),
  bindingId: optional(bindingId),
  projectDir: optional(projectDir),
  /** The version that the edit began with. */
  expectedDigest: optional(digest),
  imported: optional(bool),
});

export const kernelSkillBodies = {
  list: { PUT: skillWriteBody },
  policy: { PUT: exact({ enabled: bool }) },
  copyToProject: { POST: skillCopyBody },
};

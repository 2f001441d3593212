/** All values here are assumed. */

export const ASSISTANT_RUN_CONTEXT_SKILLS_LIMITS = { skills: 64 } as const;
export const SKILL_ID = /^[A-Za-z0-9_.:/@-]{1,200}$/;

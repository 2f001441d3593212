/** The sound feedback of a step that wrote one file, for tests. */
export const stepFeedback = {
  available: true,
  reason: null,
  counts: { files: 1, checked: 1, errors: 0, warnings: 2 },
  checks: { syntax: 'passed', typecheck: 'not_run', lint: 'passed' },
  files: [
    {
      label: 'src/a.ts',
      language: 'typescript',
      status: 'warnings',
      errors: 0,
      warnings: 2,
      linesAdded: 3,
      linesRemoved: 0,
      firstError: null,
    },
  ],
};

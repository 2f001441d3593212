/** What can be reported to the people who look after the service, and why. */ // assumed
export const CONTENT_REPORT_TARGET_KINDS = ['conversation', 'run', 'message', 'artifact'] as const;
export const CONTENT_REPORT_REASONS = ['harmful', 'abuse', 'spam', 'privacy', 'illegal', 'other'] as const;
export const CONTENT_REPORT_TARGET_ID = /^[A-Za-z0-9_.:@-]{1,512}$/;
export const CONTENT_REPORT_NOTE_MAX = 1_000;

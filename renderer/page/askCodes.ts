/** What would happen is another thing than what stood there. The main process and Core call it so, too. */
export const LOOK_AGAIN = 'approval_review_stale';

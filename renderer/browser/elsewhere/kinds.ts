/** The views of browsers elsewhere: the latest picture of the person's own, and one that is watched and driven. */
export const OWN_BROWSER = 'own-browser';
export const BROWSER_ELSEWHERE = 'browser-elsewhere';

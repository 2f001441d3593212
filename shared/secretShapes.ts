/** How keys, tokens and signatures look, whatever stands around them. Each pattern begins at the start of a run, so that no text makes it slow. */

export const KNOWN_SHAPE =
  /(?<![\w-])(?:eyJ[\w-]{8,}\.[\w-]{8,}(?:\.[\w-]*)?|(?:sk|pk|rk)[-_][\w-]{16,}|gh[a-z]_\w{20,}|github_pat_\w{20,}|glpat-[\w-]{16,}|xox[a-z]-[\w-]{10,}|A[KS]IA[A-Z0-9]{16}|AIza[\w-]{30,})/g;
/** Keys, signatures and tokens in base64url: long runs that mix capitals, small letters and digits. */
export const RANDOM_RUN = /(?<![\w-])(?=[\w-]*[A-Z])(?=[\w-]*[a-z])(?=[\w-]*\d)[\w-]{40,}/g;

export const looksLikeSecret = (text: string): boolean => text.search(KNOWN_SHAPE) >= 0 || text.search(RANDOM_RUN) >= 0;

/** What sites learn of the browser: that it is Chrome of the engine's version, and the person's languages. */

export interface InAppBrowserIdentity {
  userAgent: string;
  /** As a header has them, the preferred one first. */
  acceptLanguages: string;
}

/** Programs built on the engine write their own names between its tokens. */
const ENGINE_TOKENS = /^(?:Mozilla|AppleWebKit|Chrome|Safari|Mobile)\//;

export function browserIdentity(defaultUserAgent: string, languages: readonly string[]): InAppBrowserIdentity {
  const userAgent = defaultUserAgent
    // A comment counts as one word with what stands before it.
    .split(/ (?![^(]*\))/)
    .filter(token => token.startsWith('(') || ENGINE_TOKENS.test(token))
    .join(' ')
    .replace(/Chrome\/(\d+)[\d.]*/, 'Chrome/$1.0.0.0');
  return { userAgent, acceptLanguages: languages.join(',') || 'en-US' };
}

/** The headers of one request with the identity applied. Hints stay out where the engine sends none. */
export function withBrowserIdentityHeaders(
  headers: Readonly<Record<string, string>>,
  { userAgent }: InAppBrowserIdentity,
): Record<string, string> {
  const version = /Chrome\/(\d+)/.exec(userAgent)?.[1];
  const brands = `"Chromium";v="${version}", "Google Chrome";v="${version}", "Not.A/Brand";v="24"`;
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => {
      if (/^user-agent$/i.test(name)) return [name, userAgent];
      return [name, version && /^sec-ch-ua$/i.test(name) ? brands : value];
    }),
  );
}

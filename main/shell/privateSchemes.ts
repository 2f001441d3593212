/** Each scheme has just what its pages need, and none may pass by a content policy. */
const PRIVATE_SCHEMES: Electron.CustomScheme[] = [
  /** The window's own pages. */
  { scheme: 'app', privileges: { standard: true, secure: true, supportFetchAPI: true } },
  /** Core's UI libraries. */
  {
    scheme: 'vesk-ui-libs',
    privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true },
  },
  /** Artifacts that lie on this computer, each mount under a host of its own. */
  { scheme: 'vesk-artifact', privileges: { standard: true, secure: true, corsEnabled: true } },
  /** The isolated viewers of pictures, sound and films. */
  { scheme: 'vesk-image', privileges: { standard: true, secure: true } },
  { scheme: 'vesk-media', privileges: { standard: true, secure: true, stream: true } },
];

/** To be called once, before the application is ready: a second call would replace the first one's schemes. */
export const registerPrivateSchemes = (protocol: {
  registerSchemesAsPrivileged(schemes: Electron.CustomScheme[]): void;
}) => protocol.registerSchemesAsPrivileged(PRIVATE_SCHEMES);

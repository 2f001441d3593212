/** The client for sign-ins to connectors: a file of its own in the finished application, loaded by who has a use for it. */
export { createMcpOAuthDesktopHost } from './desktopHost.ts';
export { createMcpOAuthDeviceClient } from './deviceClient.ts';

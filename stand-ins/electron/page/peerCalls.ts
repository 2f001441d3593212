/**
 * Runs in each document of a page that may call other computers only through a proxy, and there is none here: its calls find
 * no way to anybody. The browser itself has one rule for all pages.
 */
export function noPeerCalls() {
  const Real = globalThis.RTCPeerConnection;
  if (!Real) return;
  const closed = (configuration?: RTCConfiguration): RTCConfiguration => ({
    ...configuration,
    iceServers: [],
    iceTransportPolicy: 'relay',
  });
  const Closed = class RTCPeerConnection extends Real {
    constructor(configuration?: RTCConfiguration) {
      super(closed(configuration));
    }
    override setConfiguration(configuration?: RTCConfiguration) {
      super.setConfiguration(closed(configuration));
    }
  };
  Real.prototype.constructor = Closed;
  Object.assign(globalThis, { RTCPeerConnection: Closed, webkitRTCPeerConnection: Closed });
}

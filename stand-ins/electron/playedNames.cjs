/** Leads the application to the sites that its browser is led to: the same rules serve both. Plain, since Electron reads it too. */
const dns = require('node:dns');
const net = require('node:net');

const RULES = '--host-resolver-rules=';
/** Looks like an address of the web, and belongs to nobody. */
const OF_NOBODY = { address: '4000::1', family: 6 };

exports.playNames = browserSwitches => {
  const rules = browserSwitches.filter(one => one.startsWith(RULES)).join();
  const sites = new Map(
    [...rules.matchAll(/MAP ([\w.-]+) 127\.0\.0\.1:(\d+)/g)].map(([, name, port]) => [name, Number(port)]),
  );
  if (sites.size === 0) return;

  const { lookup } = dns.promises;
  dns.promises.lookup = (name, options = {}) => {
    if (!sites.has(name)) return lookup(name, options);
    return Promise.resolve(options.all ? [OF_NOBODY] : OF_NOBODY);
  };

  const { connect } = net.Socket.prototype;
  net.Socket.prototype.connect = function (...args) {
    const [to] = Array.isArray(args[0]) ? args[0] : args;
    const port = sites.get(to?.host ?? '');
    if (port !== undefined) Object.assign(to, { host: '127.0.0.1', port, lookup: undefined });
    return Reflect.apply(connect, this, args);
  };
};

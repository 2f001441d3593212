/** What kind of computer this is, so that a person recognises it in a list. Never a serial number or a name. */
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import { runTool } from './toolRunner.ts';

/** Its name in the record of a device. */
export const DEVICE_MODEL_COARSE_FIELD = 'deviceModel';

/** The longer ones stand before those that they begin with. */
export const MAC_FAMILIES = [
  'MacBook Air',
  'MacBook Pro',
  'MacBook',
  'Mac mini',
  'Mac Studio',
  'Mac Pro',
  'iMac Pro',
  'iMac',
] as const;

export interface DeviceFacts {
  platform: string;
  machineName?: string | null;
  chip?: string | null;
  /** As the operating system reports it. */
  cpuModel?: string | null;
}

export function coarseDeviceModel({ platform, machineName, chip, cpuModel }: DeviceFacts): string | null {
  if (platform === 'win32') return 'Windows';
  if (platform === 'linux') return 'Linux';
  if (platform !== 'darwin') return null;
  const name = machineName?.trim().toLowerCase() ?? '';
  const family =
    MAC_FAMILIES.find(known => name === known.toLowerCase()) ??
    MAC_FAMILIES.find(known => name.startsWith(known.toLowerCase())) ??
    'Mac';
  const intel = /intel/i.test(`${chip} ${cpuModel}`) ? 'Intel' : null;
  const model = [family, appleChipOf(chip) ?? appleChipOf(cpuModel) ?? intel].filter(Boolean).join(' ');
  return /^[A-Za-z0-9 ]{1,40}$/.test(model) ? model : null;
}

/** "M3 Pro" in "Apple M3 Pro". */
export function appleChipOf(value: unknown): string | null {
  const found = typeof value === 'string' ? /\bApple\s+M(\d{1,2})(?:\s+(Pro|Max|Ultra))?\b/i.exec(value) : null;
  if (!found) return null;
  const [, number, variant] = found;
  return `M${number}${variant ? ` ${variant[0]?.toUpperCase()}${variant.slice(1).toLowerCase()}` : ''}`;
}

/** The hardware profile as JSON text. It holds a serial number, so it is never logged. */
export async function readMacHardwareProfile(): Promise<string> {
  const { code, stdout } = await runTool('/usr/sbin/system_profiler', ['SPHardwareDataType', '-json']);
  // The tool's own words would quote what it wrote.
  if (code !== 0) throw new Error(`system_profiler failed: ${code ?? 'not ended'}`);
  return stdout;
}

export function parseSystemProfilerHardware(json: string): { machineName: string | null; chip: string | null } {
  const text = (value: unknown) => (typeof value === 'string' ? cut(value, 60) : null);
  try {
    const profile: unknown = JSON.parse(json);
    const hardware = isRecord(profile) ? own(profile, 'SPHardwareDataType') : null;
    const [first] = Array.isArray(hardware) ? hardware : [];
    const facts = isRecord(first) ? first : {};
    return { machineName: text(facts['machine_name']), chip: text(facts['chip_type']) ?? text(facts['cpu_type']) };
  } catch {
    return { machineName: null, chip: null };
  }
}

export interface DeviceModelOptions {
  platform: string;
  cpuModel(): string;
  readHardwareProfile?: () => Promise<string>;
  log: Pick<Log, 'warn'>;
}

export function createCoarseDeviceModelSource(options: DeviceModelOptions) {
  const { platform, cpuModel, readHardwareProfile, log } = options;
  let resolved: string | null = null;
  let started = false;
  const current = () => resolved ?? coarseDeviceModel({ platform, cpuModel: cpuModel() });

  return {
    /** What is known now. */
    current,
    /** Reads the hardware profile, once in the life of the process. */
    async resolve(): Promise<string | null> {
      if (started || platform !== 'darwin' || !readHardwareProfile) return current();
      started = true;
      try {
        const { machineName, chip } = parseSystemProfilerHardware(await readHardwareProfile());
        resolved = coarseDeviceModel({ platform, machineName, chip, cpuModel: cpuModel() });
      } catch (error) {
        const reason = error instanceof Error ? cut(error.message, 80) : 'unknown';
        log.warn(`Device model could not be read (${reason}); using the CPU model.`);
      }
      return current();
    },
  };
}

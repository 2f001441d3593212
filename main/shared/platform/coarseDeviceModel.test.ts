import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import {
  appleChipOf,
  coarseDeviceModel,
  createCoarseDeviceModelSource,
  type DeviceFacts,
  parseSystemProfilerHardware,
} from './coarseDeviceModel.ts';

test('a computer is told by its family and chip alone', () => {
  const cases: [Partial<DeviceFacts>, string | null][] = [
    [{ machineName: 'MacBook Pro', chip: 'Apple M3 Pro' }, 'MacBook Pro M3 Pro'],
    [{ machineName: ' mac MINI ', chip: 'Apple M4' }, 'Mac mini M4'],
    [{ machineName: 'iMac (24-inch)', chip: 'Apple  M1' }, 'iMac M1'],
    [{ machineName: 'MacBook Pro', chip: 'Quad-Core Intel Core i7' }, 'MacBook Pro Intel'],
    [{ machineName: "Ann's Xserve", cpuModel: 'Apple M2 Pro' }, 'Mac M2 Pro'],
    [{}, 'Mac'],
    [{ platform: 'win32', machineName: 'iMac' }, 'Windows'],
    [{ platform: 'linux' }, 'Linux'],
    [{ platform: 'freebsd' }, null],
  ];
  for (const [facts, model] of cases)
    assert.equal(coarseDeviceModel({ platform: 'darwin', ...facts }), model, JSON.stringify(facts));
  assert.equal(appleChipOf('with an apple m2   max inside'), 'M2 Max');
  for (const none of ['Apple M123', 'Pineapple M1', 'M1', null])
    assert.equal(appleChipOf(none), null, JSON.stringify(none));
});

test('the hardware profile gives two facts, or none', () => {
  const profile = { machine_name: 'MacBook Air', cpu_type: 'x'.repeat(70), serial_number: 'C02' };
  assert.deepEqual(parseSystemProfilerHardware(JSON.stringify({ SPHardwareDataType: [profile] })), {
    machineName: 'MacBook Air',
    chip: 'x'.repeat(60),
  });
  for (const json of ['', 'null', '{"SPHardwareDataType":{"0":{}}}', '{"SPHardwareDataType":[]}']) {
    assert.deepEqual(parseSystemProfilerHardware(json), { machineName: null, chip: null }, json);
  }
});

test('the profile is read once; until then the processor has to do', async () => {
  const log = recordingLog();
  const read = Promise.withResolvers<string>();
  let reads = 0;
  const source = createCoarseDeviceModelSource({
    platform: 'darwin',
    cpuModel: () => 'Apple M2 Pro',
    readHardwareProfile() {
      reads++;
      return read.promise;
    },
    log,
  });
  const first = source.resolve();
  assert.equal(await source.resolve(), 'Mac M2 Pro');
  read.resolve('{"SPHardwareDataType":[{"machine_name":"Mac mini","chip_type":"Apple M2 Pro"}]}');
  assert.equal(await first, 'Mac mini M2 Pro');
  assert.deepEqual([await source.resolve(), source.current(), reads], ['Mac mini M2 Pro', 'Mac mini M2 Pro', 1]);

  const failing = createCoarseDeviceModelSource({
    platform: 'darwin',
    cpuModel: () => 'Intel(R) Core(TM)',
    readHardwareProfile: () => Promise.reject(new Error('x'.repeat(99))),
    log,
  });
  assert.equal(await failing.resolve(), 'Mac Intel');
  assert.deepEqual(log.lines, [`warn: Device model could not be read (${'x'.repeat(80)}); using the CPU model.`]);
});

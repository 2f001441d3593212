/** How long this thread works from now on, in milliseconds: where others are busy it may wait much longer for a processor. */
export function countWork(): () => number {
  const before = process.threadCpuUsage();
  return () => {
    const { user, system } = process.threadCpuUsage(before);
    return (user + system) / 1_000;
  };
}

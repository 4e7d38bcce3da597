/** Versions of the program: three numbers. */

/** It also names a folder. */
const VERSION = /^\d{1,6}\.\d{1,6}\.\d{1,6}$/;

export const isVersion = (text: string): boolean => VERSION.test(text);

/** More than 0 when `one` is newer than `other`. Both must be versions. */
export function compareVersions(one: string, other: string): number {
  const [ours, theirs] = [one, other].map((version) => version.split('.').map(Number)) as [number[], number[]];
  const differing = ours.findIndex((part, index) => part !== theirs[index]);
  return differing === -1 ? 0 : ours[differing]! - theirs[differing]!;
}

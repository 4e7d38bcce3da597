/** Tells kinds of files apart at a glance. */
import type { IconName } from '../graphics/names.ts';

const FILE_ICONS: [pattern: RegExp, icon: IconName][] = [
  [/^image\//i, 'file-image'],
  [/^audio\//i, 'file-audio'],
  [/^video\//i, 'file-video'],
  [/zip|compressed|x-tar|x-rar|x-7z/i, 'file-archive'],
  [/spreadsheet|excel|csv/i, 'file-sheet'],
  [/^text\/|pdf|word|document/i, 'file-text'],
];

export const fileIcon = (mime: string): IconName => FILE_ICONS.find(([pattern]) => pattern.test(mime))?.[1] ?? 'file';

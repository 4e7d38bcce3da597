/** What a tool answers when it has not done what it was asked for. Its words leave unfenced: they quote nothing of any mail. */
import { isFilledText } from '../../../bridge/values.ts';
import type { ToolAnswer } from './mailTool.ts';

export type Failed = { ok: false; error: string };

export const failed = (error: string): Failed => ({ ok: false, error });

/** A store tells a failure by its words alone. */
export const hasFailed = (answer: ToolAnswer): answer is ToolAnswer & { error: string } =>
  answer['ok'] !== true && isFilledText(answer['error']);

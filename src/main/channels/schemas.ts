/**
 * What the main process takes from pages and from disk is checked by schemas. These are the pieces that many of them share.
 * A plain one refuses the whole for one wrong value; one with a stand-in refuses nothing and takes that instead. Code that
 * also runs in windows looks with `bridge/values.ts`: their start would pay for the library.
 */
import * as z from 'zod';
import { isFilledText } from '../../../bridge/values.ts';
import { readInOrder } from '../../shared/readInOrder.ts';

/** With more in it than white space, as it came. */
export const filledText = z.string().refine(isFilledText);

/** The same without the white space around it. */
export const trimmedName = z.string().trim().min(1);

/** What people are called, who may have chosen that themselves in a letter. */
export const nameOrNull = filledText
  .transform((name) => readInOrder(name) || null)
  .nullable()
  .catch(null);

/** The stand-in is an empty text. */
export const trimmedText = z.string().trim().catch('');

/** How a page names a letter: by its mailbox and its draft. */
export const letterName = z.object({ accountId: z.string().min(1), draftId: z.string().min(1) });

export const perhaps = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);

/** Also one that is not finite, which `z.number` refuses. */
export const anyNumber = z.custom<number>((value) => typeof value === 'number');

/** The entries that fit, in order; what is no list has none. */
export const listOf = <Schema extends z.ZodType>(entry: Schema) =>
  z
    .array(z.unknown())
    .catch([])
    .transform((list) =>
      list.flatMap((raw): z.output<Schema>[] => {
        const parsed = entry.safeParse(raw);
        return parsed.success ? [parsed.data] : [];
      }),
    );

/** Values under any names, to be judged one by one; what is no record has none. */
export const table = z.record(z.string(), z.unknown()).catch(() => ({}));

/** A record whose fields all have a stand-in; what is no record counts as an empty one. */
export function lenientObject<Shape extends z.core.$ZodLooseShape>(shape: Shape) {
  const fields = z.object(shape);
  return fields.catch(() => fields.parse({}));
}

/** Leaves out what has no value. */
export const present = <Part extends object>(part: Part): Part =>
  Object.fromEntries(Object.entries(part).filter(([, value]) => value !== undefined)) as Part;

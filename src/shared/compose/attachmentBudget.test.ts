/*
 * Checks the plan that decides which files a message can carry, and the texts made from it. A
 * table of sizes runs through the planner, with sizes taken from the exported limits so that most
 * cases move with them. Two further tests cover the limit on the number of files and the way file
 * names travel inside a refusal and come back out.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  attachmentExclusionMessage,
  ATTACHMENTS_TOTAL_WARN_FRACTION,
  attachmentsRejectedNames,
  attachmentsRejectedReason,
  MAX_ATTACHMENT_B64_BYTES,
  MAX_ATTACHMENTS_COUNT,
  MAX_ATTACHMENTS_TOTAL_B64_BYTES,
  maxAttachmentSizeLabel,
  planAttachmentBudget,
  UNNAMED_ATTACHMENT_LABEL,
} from './attachmentBudget.ts';

const TOTAL = MAX_ATTACHMENTS_TOTAL_B64_BYTES;
/**
 * Rounded up, so this is the smallest whole size that warns; one less stays below the share.
 */
const WARNED = Math.ceil(TOTAL * ATTACHMENTS_TOTAL_WARN_FRACTION);

/**
 * The warning goes by what was asked for, not by what fits: 0.6 and 0.6 of the total make 1.2,
 * although the second file is left out. The small third file still fits beside the first. Sizes
 * that are no positive number count as zero.
 */
const cases = [
  { name: 'nothing', lengths: [], accepted: [], isNear: false },
  { name: 'exactly all', lengths: [TOTAL / 2, TOTAL / 2], accepted: [0, 1], isNear: true },
  {
    name: 'a small file after one too large',
    lengths: [MAX_ATTACHMENT_B64_BYTES + 1, 10],
    accepted: [1],
    isNear: true,
  },
  { name: 'a small file after too many', lengths: [TOTAL * 0.6, TOTAL * 0.6, 10], accepted: [0, 2], isNear: true },
  { name: 'no sizes at all', lengths: [Number.NaN, -5], accepted: [0, 1], isNear: false },
  { name: 'just below the warning', lengths: [WARNED - 2, 1], accepted: [0, 1], isNear: false },
  { name: 'at the warning', lengths: [WARNED - 1, 1], accepted: [0, 1], isNear: true },
];

for (const { name, lengths, accepted, isNear } of cases) {
  test(`plans ${name}`, () => {
    const plan = planAttachmentBudget(lengths.map((b64Length, index) => ({ name: `${index}`, b64Length })));
    assert.deepEqual(
      [plan.acceptedIndexes, plan.nearingBudget, plan.withinBudget],
      [accepted, isNear, accepted.length === lengths.length],
    );
  });
}

test('files beyond the count are named, with the reason', () => {
  // Four characters each keep the sizes far from mattering, so only the count can exclude a file.
  const files = Array.from({ length: MAX_ATTACHMENTS_COUNT + 2 }, (_, index) => ({ name: `f${index}`, b64Length: 4 }));
  const plan = planAttachmentBudget(files);
  assert.deepEqual(
    plan.excluded,
    [0, 1].map((more) => {
      const index = MAX_ATTACHMENTS_COUNT + more;
      return { index, name: `f${index}`, reason: 'over_count_cap' };
    }),
  );
  assert.match(attachmentExclusionMessage(plan), /^f100, f101 are .* would NOT be sent/);
  assert.equal(maxAttachmentSizeLabel(), '18.8 MB');
});

test('a refusal keeps the names of its files apart', () => {
  // These names hold the comma, quote and bracket that would break a plain joined list.
  const names = ['a,b.pdf', '"c"] .pdf', 'Übersicht'];
  assert.deepEqual(attachmentsRejectedNames(attachmentsRejectedReason([...names, ''])), [
    ...names,
    UNNAMED_ATTACHMENT_LABEL,
  ]);
  // A JSON list behind another prefix must not be read as file names.
  assert.deepEqual(['network:["a"]', 'send_disabled', ''].flatMap(attachmentsRejectedNames), []);
});

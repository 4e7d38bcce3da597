/** What lies in the mailboxes of the try-out, written by hand. */

export type MailboxName = 'Harbour Line' | 'Private' | 'Rowing club';

/**
 * One entry is a whole thread. The sender is what stands before the first colon of a letter; a
 * later one belongs to the text, as in "Me: Lovely. Two small things: the timetable box …", so
 * split only once. No sender's name may hold a colon. The same person can write twice in a row, as
 * in "Radar on the Marigold", and those stay two letters. Files are given by name alone: their
 * contents are not kept here. The names in the list end in .pdf, .csv or .svg, and none occurs
 * twice.
 */
export interface Conversation {
  /**
   * A closed set of names, so a misspelt mailbox is a type error and not a silent fourth one. To
   * add a mailbox, extend MailboxName first. `folder` is a plain string and has no such check: a
   * typing slip there would pass as another folder.
   */
  mailbox: MailboxName;
  /**
   * Stands once for the whole thread and is written without "Re:", since the letters have no
   * subjects of their own. No two entries share a subject, which keeps each one easy to find by
   * it; keep that so when you add one.
   */
  subject: string;
  /**
   * An age and not a date, so the sample mail doesn't grow old with the calendar. Fractions are
   * allowed: 0.3 is 18 minutes, 1.2 is 72 minutes. There is one age for each entry and none for
   * single letters, however many it has. Weekdays and dates in the texts, such as "on Friday" or
   * "the 17th", are fixed words and don't move with it.
   */
  hoursAgo: number;
  /** Where it does not lie in the Inbox. */
  folder?: string;
  /**
   * Left out for a thread that has been read and has no star. The type allows both marks together,
   * though no entry uses that. Where "unread" is set, the last letter comes from somebody other
   * than "Me"; keep to this, as nobody has their own reply waiting unread.
   */
  is?: ('unread' | 'starred')[];
  /** With the last letter. */
  files?: string[];
  /** Each as "Who: what", the oldest first. Those of "Me" lie in Sent. */
  letters: string[];
}

/**
 * In hours, to match hoursAgo. 6 * DAY is 144 and 6.2 * DAY is 148.8, which puts "Thank you for
 * the tour" 4.8 hours before the last word on the fuel contract.
 */
const DAY = 24;

/**
 * Entries without a folder come first, from the newest (0.3 hours) to the oldest (17 days, or 408
 * hours). Those with a folder follow in no order of time, so go by hoursAgo and not by position.
 * Some entries answer each other, and their ages must keep that order: the draft "Load
 * certificates" (0.2) is 6 minutes younger than the question about the crane (0.3), and the draft
 * "Sunday" (18) comes two hours after "Lunch on Sunday" (20) asks about Lena. Both drafts break
 * off in mid-sentence, as unfinished letters do.
 */
export const CONVERSATIONS: Conversation[] = [
  {
    mailbox: 'Harbour Line',
    subject: 'Quay 4 crane: the inspector comes on Friday',
    hoursAgo: 0.3,
    is: ['unread'],
    letters: [
      'Mateusz Wrona: He asks for the load certificates from 2019 on. Do you know who has them since the move? I have looked in both cabinets.',
    ],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Tidewater Letter, October: the proof',
    hoursAgo: 0.8,
    files: ['october-proof.pdf', 'timetable.csv'],
    letters: [
      'Ines Carvalho: Here is the first draft of the October letter. The story about the Marigold still needs a picture.',
      'Me: Lovely. Two small things: the timetable box still shows the summer hours, and Ravi’s name is missing an accent.',
      'Ines Carvalho: Both changes are in. Please look at the timetable box once more before it goes out.',
    ],
  },
  {
    mailbox: 'Private',
    subject: 'Your tickets to Leeds',
    hoursAgo: 1.2,
    is: ['unread'],
    files: ['tickets.pdf'],
    letters: ['Brightwell Rail: Coach C, seats 21 and 22. Show the code in the attached file at the gate.'],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Offer for the winter timetable boards',
    hoursAgo: 2,
    is: ['starred'],
    letters: [
      'Sofia Lindqvist: Here are both prices. The second board is heavier and needs two people to mount.',
      'Me: Thank you, that was quick. Does the second price include the mounting? The old boards took us a whole Saturday.',
      'Sofia Lindqvist: Yes, the second price includes the mounting. We could start in week 45 if the steel arrives on time.',
    ],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Notice 214: dredging at the north mole',
    hoursAgo: 3,
    is: ['unread'],
    files: ['notice-214.pdf'],
    letters: [
      'Port Authority: From Monday to Friday the fairway narrows to 60 metres. Vessels over 40 metres wait for the pilot.',
    ],
  },
  {
    mailbox: 'Rowing club',
    subject: 'Who has the boat house key?',
    hoursAgo: 4,
    letters: [
      'Tom Achterberg: The door is locked and six people stand in the rain.',
      'Elif Demir: Not me. Ask whoever rowed on Thursday.',
      'Me: I rowed on Thursday. It hung on its nail when I left.',
      'Elif Demir: It does not hang there now.',
      'Tom Achterberg: Found it. It was in the left shoe, as always.',
    ],
  },
  {
    mailbox: 'Private',
    subject: 'Lunch on Sunday',
    hoursAgo: 20,
    is: ['unread'],
    letters: [
      'Me: Shall we eat at yours or at mine?',
      'Jonas Feldt: I bring the cake, you bring the good knives. Is Lena coming too?',
    ],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Crew roster, weeks 42 to 45',
    hoursAgo: 22,
    is: ['starred'],
    files: ['roster.csv'],
    letters: [
      'Amara Okafor: The first version of the roster is attached. The early boat still has holes.',
      'Ravi Menon: I can take one early boat, not two.',
      'Me: Then we ask Omar for the other one.',
      'Amara Okafor: Two gaps are left, both on the early boat. Ravi could take one of them.',
    ],
  },
  {
    mailbox: 'Private',
    subject: 'Open until midnight: old charts by lamplight',
    hoursAgo: 25,
    letters: [
      'Museum of Tides: On Friday we switch off the electric light and show forty charts of this coast. Members bring a guest. There is soup in the café.',
    ],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Delivery on Monday between 8 and 10',
    hoursAgo: 27,
    letters: ['Kestrel Print: 2,000 folded sheets on one pallet. The driver needs a ramp.'],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Early boat on the 17th',
    hoursAgo: 50,
    is: ['unread'],
    letters: ['Ravi Menon: I can do it if somebody takes my Saturday.'],
  },
  {
    mailbox: 'Private',
    subject: 'Photos from the lake',
    hoursAgo: 52,
    files: ['heron.svg', 'jetty.svg'],
    letters: ['Lena Feldt: The one with the heron came out best.'],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Radar on the Marigold',
    hoursAgo: 75,
    letters: [
      'Pieter de Wit: The old display is dark again. I would rather replace it than look for the fault a fourth time.',
      'Me: What does a new one cost?',
      'Pieter de Wit: Less than the three repairs together.',
      'Pieter de Wit: The new display fits the old frame, but the cable is a hand too short.',
    ],
  },
  {
    mailbox: 'Private',
    subject: 'Two books are due next week',
    hoursAgo: 78,
    is: ['unread'],
    letters: ['City Library: You can extend both once more.'],
  },
  {
    mailbox: 'Rowing club',
    subject: 'Autumn regatta: who rows?',
    hoursAgo: 80,
    is: ['unread'],
    letters: [
      'Tom Achterberg: The lists close on Friday. Who is in?',
      'Elif Demir: I am, on any seat but the last.',
      'Tom Achterberg: We have six for the eight. Nora, could you steer?',
    ],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Fuel contract, the last open point',
    hoursAgo: 6 * DAY,
    files: ['fuel-contract.pdf'],
    letters: [
      'Hanna Brandt: Everything is agreed except for the price after March.',
      'Me: Could they hold it for the whole winter?',
      'Hanna Brandt: They accept the price until March if we sign this month.',
    ],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Thank you for the tour',
    hoursAgo: 6.2 * DAY,
    letters: ['Yuki Tanaka: The children still talk about the engine room.'],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Gangway: photos of the crack',
    hoursAgo: 7 * DAY,
    is: ['starred'],
    files: ['crack.svg'],
    letters: [
      'Omar Haddad: There is a fine line beside the third weld.',
      'Me: Please mark its ends with chalk and look again on Monday.',
      'Omar Haddad: It is longer than last week. I would not wait for the yard date.',
    ],
  },
  {
    mailbox: 'Private',
    subject: 'Your appointment on the 22nd',
    hoursAgo: 7.5 * DAY,
    is: ['unread'],
    letters: ['Weiss Dental: Please come ten minutes early.'],
  },
  {
    mailbox: 'Harbour Line',
    subject: 'Results of the water sample',
    hoursAgo: 9 * DAY,
    files: ['sample.pdf'],
    letters: ['Port Health: All values lie within the limits.'],
  },
  {
    mailbox: 'Private',
    subject: 'Grandfather’s barometer',
    hoursAgo: 11 * DAY,
    letters: [
      'Jonas Feldt: I took it to the shop by the lock.',
      'Jonas Feldt: The repairer says it was never broken, only wrong.',
    ],
  },
  {
    mailbox: 'Rowing club',
    subject: 'Boat 4 has a new seat',
    hoursAgo: 14 * DAY,
    letters: ['Tom Achterberg: Please do not adjust it with a hammer.'],
  },
  {
    mailbox: 'Rowing club',
    subject: 'Keys for the boat house',
    hoursAgo: 17 * DAY,
    files: ['locksmith.pdf'],
    letters: ['Elif Demir: Three are cut. One does not turn.', 'Me: Then we have two and a spare nail.'],
  },
  {
    mailbox: 'Harbour Line',
    folder: 'Berths',
    subject: 'Berth 7 is free from Monday',
    hoursAgo: 30,
    is: ['unread'],
    letters: ['Port Authority: The barge leaves two days early. Please tell us by Friday who comes next.'],
  },
  {
    mailbox: 'Harbour Line',
    folder: 'Crew',
    subject: 'Life jackets: the count is done',
    hoursAgo: 10 * DAY,
    is: ['unread'],
    letters: ['Amara Okafor: Four are missing on the Marigold. I have ordered six.'],
  },
  {
    mailbox: 'Harbour Line',
    folder: 'Tenders',
    subject: 'Boards: drawings to scale',
    hoursAgo: 9.5 * DAY,
    files: ['pier-1.svg', 'pier-2.svg'],
    letters: ['Sofia Lindqvist: One sheet for each pier, as you asked.'],
  },
  {
    mailbox: 'Harbour Line',
    folder: 'Yard and repairs',
    subject: 'Yard dates for the winter',
    hoursAgo: 12 * DAY,
    letters: ['Pieter de Wit: The Marigold first, because of the gangway. The small boats can wait until February.'],
  },
  {
    mailbox: 'Private',
    folder: 'House',
    subject: 'The chimney is swept',
    hoursAgo: 13 * DAY,
    files: ['receipt.pdf'],
    letters: ['Ashgrove Stoves: Everything is clean and safe. We come again in a year.'],
  },
  {
    mailbox: 'Harbour Line',
    folder: 'Drafts',
    subject: 'Load certificates',
    hoursAgo: 0.2,
    letters: ['Me: Dear Hanna, do you still have the folder with the certificates for'],
  },
  {
    mailbox: 'Private',
    folder: 'Drafts',
    subject: 'Sunday',
    hoursAgo: 18,
    letters: ['Me: Lena comes too, and she brings'],
  },
  {
    mailbox: 'Private',
    folder: 'Trash',
    subject: 'Last day: a third off all lamps',
    hoursAgo: 5 * DAY,
    letters: ['Lampwright & Co: Light for long evenings, until midnight only.'],
  },
  {
    mailbox: 'Private',
    folder: 'Junk',
    subject: 'You have been chosen!!!',
    hoursAgo: 2 * DAY,
    is: ['unread'],
    letters: ['Prize Office: Answer today and the whole amount is yours.'],
  },
];

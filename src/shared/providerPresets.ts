/**
 * The published servers of common mail providers, and how each of them hands out a password for mail programs. Nothing
 * is looked up on the network: where no row answers for an address, the user types the servers.
 */

export type PresetSecurity = 'tls' | 'starttls';

/**
 * How to reach one server, for reading or for sending mail. Apart from Proton Bridge, the rows
 * build theirs with `imaps`, `smtps` and `submission`, which set port and security together so
 * that the two can't drift apart.
 */
export interface ProviderEndpointPreset {
  readonly host: string;
  /**
   * Bound to `security`: the table has 993 and 465 with "tls", and 587, 1143 and 1025 with
   * "starttls". The tests reject any other pairing, so change both fields together.
   */
  readonly port: number;
  /**
   * With "tls" the connection is encrypted from its first byte. With "starttls" it opens in plain
   * text and is switched to TLS by a command. The wrong choice for a port makes the connection
   * fail, because one side begins a TLS handshake while the other expects plain text.
   */
  readonly security: PresetSecurity;
}

/**
 * One row of the table. The lookups return the very object that stands in the table, not a copy,
 * so a change made through one result would show in all later ones. The read-only fields keep
 * TypeScript callers from that; to adapt a preset, copy it first.
 */
export interface ProviderPreset {
  /**
   * Must be unique, because `presetsById` keeps a single row for each id and a later duplicate
   * would push out the earlier one. One provider may have several rows under different ids, as
   * "zoho-free" and "zoho-org" do for different servers.
   */
  readonly id: string;
  /**
   * The table is sorted by this text without regard to case: "freenet Mail" stands between "Free"
   * and "Gandi Mail". Renaming a provider can therefore mean moving its row.
   */
  readonly name: string;
  /** In lower case. A provider of mail for its customers' own domains has none. */
  readonly domains: readonly string[];
  /**
   * The server for reading mail. It is on port 993 with TLS in every row but the one of Proton
   * Bridge.
   */
  readonly imap: ProviderEndpointPreset;
  /**
   * The server for sending. It can't be derived from `imap`, since host, port and security may all
   * differ: GMX reads from "imap.gmx.com" on 993 with TLS but sends through "mail.gmx.com" on 587
   * with STARTTLS.
   */
  readonly smtp: ProviderEndpointPreset;
  /**
   * Tells the user where to get the password that works here. Where a provider has no separate app
   * passwords, it says which password to use instead, as the row of BT does. The tests want more
   * than 20 characters and a text that no other row has, so a copied row fails until its guidance
   * is rewritten.
   */
  readonly appPasswordGuidance: string;
}

export const PROTON_BRIDGE_PRESET_ID = 'proton-bridge';
/** Stands for servers typed by hand; it has no row. */
export const MANUAL_PRESET_ID = 'manual';

/**
 * IMAP with TLS from the first byte, on its standard port 993. Meant for the `imap` field alone,
 * as the port belongs to that protocol.
 */
const imaps = (host: string): ProviderEndpointPreset => ({ host, port: 993, security: 'tls' });
/**
 * Sending with TLS from the first byte, on port 465. For a provider that offers sending on 587 use
 * `submission`, since changing the port alone would leave the wrong security.
 */
const smtps = (host: string): ProviderEndpointPreset => ({ host, port: 465, security: 'tls' });
/**
 * Sending on port 587, where the connection starts in plain text and is then raised to TLS. Rows
 * such as iCloud and Outlook.com pair it with `imaps`, so reading and sending are encrypted in
 * different ways within one row.
 */
const submission = (host: string): ProviderEndpointPreset => ({ host, port: 587, security: 'starttls' });

/** By name, as the form lists them. */
export const PROVIDER_PRESETS: readonly ProviderPreset[] = [
  {
    id: 'netease-163',
    name: '163 Mail',
    domains: ['163.com'],
    imap: imaps('imap.163.com'),
    smtp: smtps('smtp.163.com'),
    appPasswordGuidance:
      'On mail.163.com open Settings → POP3/SMTP/IMAP and turn on IMAP/SMTP. The authorisation code that you get there is the password to paste here.',
  },
  {
    id: 'aol',
    name: 'AOL Mail',
    domains: ['aol.com', 'aim.com'],
    imap: imaps('imap.aol.com'),
    smtp: smtps('smtp.aol.com'),
    appPasswordGuidance:
      'On login.aol.com/account/security choose “Generate app password”, name it Tavren Mail and paste the 16 letters here.',
  },
  {
    id: 'att',
    name: 'AT&T Mail',
    domains: ['att.net', 'ameritech.net', 'bellsouth.net', 'flash.net', 'pacbell.net', 'prodigy.net', 'sbcglobal.net'],
    imap: imaps('imap.mail.att.net'),
    smtp: smtps('smtp.mail.att.net'),
    appPasswordGuidance:
      'In your AT&T profile open Sign-in info, choose this address and then “Manage secure mail key”. Add a key and paste it here in place of your password.',
  },
  {
    id: 'bluewin',
    name: 'Bluewin',
    domains: ['bluewin.ch'],
    imap: imaps('imaps.bluewin.ch'),
    smtp: smtps('smtpauths.bluewin.ch'),
    appPasswordGuidance:
      'Bluewin has a password for the mailbox itself: set it in My Swisscom under Internet → Email, and paste that one, not your Swisscom login.',
  },
  {
    id: 'bt',
    name: 'BT Email',
    domains: ['btinternet.com', 'btopenworld.com', 'talk21.com'],
    imap: imaps('mail.btinternet.com'),
    smtp: smtps('mail.btinternet.com'),
    appPasswordGuidance:
      'BT has no separate app passwords: use the password of this BT Email address. You can set a new one in My BT under Email.',
  },
  {
    id: 'comcast',
    name: 'Comcast / Xfinity',
    domains: ['comcast.net'],
    imap: imaps('imap.comcast.net'),
    smtp: submission('smtp.comcast.net'),
    appPasswordGuidance:
      'In Xfinity Email open Settings → Security and allow access by third-party programs. Then use your Xfinity password here.',
  },
  {
    id: 'fastmail',
    name: 'Fastmail',
    domains: ['fastmail.com', 'fastmail.fm', 'fastmail.net', 'fastmail.org', 'fastmail.co.uk', 'sent.com'],
    imap: imaps('imap.fastmail.com'),
    smtp: smtps('smtp.fastmail.com'),
    appPasswordGuidance:
      'In Fastmail open Settings → Privacy & Security → App passwords, choose “New app password” with access to mail, and paste it here.',
  },
  {
    id: 'free-fr',
    name: 'Free',
    domains: ['free.fr'],
    imap: imaps('imap.free.fr'),
    smtp: smtps('smtp.free.fr'),
    appPasswordGuidance:
      'Free has no separate app passwords: use the password of this mailbox. If sending is refused, turn on authenticated SMTP for it in your subscriber area.',
  },
  {
    id: 'freenet',
    name: 'freenet Mail',
    domains: ['freenet.de'],
    imap: imaps('mx.freenet.de'),
    smtp: submission('mx.freenet.de'),
    appPasswordGuidance:
      'In freenet Mail open Einstellungen → E-Mail-Programme and allow POP3/IMAP. Then use your freenet password here.',
  },
  {
    id: 'gandi',
    name: 'Gandi Mail',
    domains: [],
    imap: imaps('mail.gandi.net'),
    smtp: smtps('mail.gandi.net'),
    appPasswordGuidance:
      'Use the password of the mailbox, not of your Gandi account. You set it in Gandi under your domain → Email → the mailbox.',
  },
  {
    id: 'gmail',
    name: 'Gmail / Google Workspace',
    domains: ['gmail.com', 'googlemail.com'],
    imap: imaps('imap.gmail.com'),
    smtp: smtps('smtp.gmail.com'),
    appPasswordGuidance:
      'Turn on 2-Step Verification for your Google Account, then create a password for Tavren Mail on myaccount.google.com/apppasswords and paste its 16 letters here.',
  },
  {
    id: 'gmx-com',
    name: 'GMX (gmx.com)',
    domains: ['gmx.com', 'gmx.us', 'gmx.co.uk'],
    imap: imaps('imap.gmx.com'),
    smtp: submission('mail.gmx.com'),
    appPasswordGuidance:
      'In GMX open Settings → POP3 & IMAP and turn on access. With two-factor sign-in, create an application-specific password under My Account → Security.',
  },
  {
    id: 'gmx-net',
    name: 'GMX (gmx.net, gmx.de)',
    domains: ['gmx.net', 'gmx.de', 'gmx.at', 'gmx.ch'],
    imap: imaps('imap.gmx.net'),
    smtp: submission('mail.gmx.net'),
    appPasswordGuidance:
      'In GMX open E-Mail → Einstellungen → POP3/IMAP Abruf and allow access. With two-factor sign-in, create an “Anwendungsspezifisches Passwort” under Mein Account → Sicherheit.',
  },
  {
    id: 'icloud',
    name: 'iCloud Mail',
    domains: ['icloud.com', 'me.com', 'mac.com'],
    imap: imaps('imap.mail.me.com'),
    smtp: submission('smtp.mail.me.com'),
    appPasswordGuidance:
      'On account.apple.com open Sign-In and Security → App-Specific Passwords, create one for Tavren Mail and paste it here. Your Apple Account password won’t work.',
  },
  {
    id: 'infomaniak',
    name: 'Infomaniak',
    domains: ['ik.me'],
    imap: imaps('mail.infomaniak.com'),
    smtp: smtps('mail.infomaniak.com'),
    appPasswordGuidance:
      'In the Infomaniak Manager open the mailbox → Devices, add a device and paste the password that is made for it.',
  },
  {
    id: 'ionos',
    name: 'IONOS',
    domains: [],
    imap: imaps('imap.ionos.com'),
    smtp: smtps('smtp.ionos.com'),
    appPasswordGuidance:
      'Use the password of the mailbox, not of your IONOS customer account. You can set it in IONOS under Email → the address → Change password.',
  },
  {
    id: 'laposte',
    name: 'La Poste',
    domains: ['laposte.net'],
    imap: imaps('imap.laposte.net'),
    smtp: smtps('smtp.laposte.net'),
    appPasswordGuidance:
      'In laposte.net open Paramètres → “Autoriser les logiciels de messagerie” and allow access. Then use your mailbox password here.',
  },
  {
    id: 'libero',
    name: 'Libero Mail',
    domains: ['libero.it', 'inwind.it', 'iol.it', 'blu.it', 'giallo.it'],
    imap: imaps('imapmail.libero.it'),
    smtp: smtps('smtp.libero.it'),
    appPasswordGuidance:
      'With “Password Sicura” turned on, create a password for apps in Libero under Il mio account → Sicurezza. Otherwise use your Libero password.',
  },
  {
    id: 'mail-com',
    name: 'mail.com',
    domains: ['mail.com', 'email.com', 'usa.com', 'post.com', 'europe.com', 'consultant.com'],
    imap: imaps('imap.mail.com'),
    smtp: submission('smtp.mail.com'),
    appPasswordGuidance:
      'In mail.com open Settings → POP3 & IMAP and allow access (a premium mailbox may be needed). With two-factor sign-in, create an application-specific password in My Account.',
  },
  {
    id: 'mail-ru',
    name: 'Mail.ru',
    domains: ['mail.ru', 'bk.ru', 'inbox.ru', 'internet.ru', 'list.ru'],
    imap: imaps('imap.mail.ru'),
    smtp: smtps('smtp.mail.ru'),
    appPasswordGuidance:
      'On account.mail.ru open Security → Passwords for external applications, add one with full access to mail and paste it here.',
  },
  {
    id: 'mailbox-org',
    name: 'mailbox.org',
    domains: ['mailbox.org'],
    imap: imaps('imap.mailbox.org'),
    smtp: smtps('smtp.mailbox.org'),
    appPasswordGuidance:
      'In mailbox.org open All settings → Security → Application passwords, add one for mail and paste it here.',
  },
  {
    id: 'migadu',
    name: 'Migadu',
    domains: [],
    imap: imaps('imap.migadu.com'),
    smtp: smtps('smtp.migadu.com'),
    appPasswordGuidance:
      'Use the password of the mailbox. Whoever looks after your domain sets it on admin.migadu.com under the domain → Mailboxes.',
  },
  {
    id: 'naver',
    name: 'Naver Mail',
    domains: ['naver.com'],
    imap: imaps('imap.naver.com'),
    smtp: smtps('smtp.naver.com'),
    appPasswordGuidance:
      'In Naver Mail open Settings → POP3/IMAP and turn on IMAP. Then create an application password under Naver ID → Security → 2-step verification.',
  },
  {
    id: 'one-com',
    name: 'one.com',
    domains: [],
    imap: imaps('imap.one.com'),
    smtp: smtps('send.one.com'),
    appPasswordGuidance:
      'Use the password of the mail account, which you set in the one.com control panel under Email, not the one of your one.com login.',
  },
  {
    id: 'orange-fr',
    name: 'Orange',
    domains: ['orange.fr', 'wanadoo.fr'],
    imap: imaps('imap.orange.fr'),
    smtp: smtps('smtp.orange.fr'),
    appPasswordGuidance:
      'In Orange Mail open Paramètres → Sécurité and allow other mail programs. Paste the password that Orange makes for them, or your Orange password if it makes none.',
  },
  {
    id: 'outlook-imap',
    name: 'Outlook.com (IMAP)',
    domains: [
      'outlook.com',
      'hotmail.com',
      'live.com',
      'msn.com',
      'outlook.de',
      'outlook.fr',
      'outlook.es',
      'hotmail.co.uk',
      'hotmail.de',
      'hotmail.es',
      'hotmail.fr',
      'hotmail.it',
      'live.co.uk',
      'live.fr',
      'live.nl',
    ],
    imap: imaps('outlook.office365.com'),
    smtp: submission('smtp-mail.outlook.com'),
    appPasswordGuidance:
      'On account.microsoft.com open Security → Manage how I sign in, turn on two-step verification and create an app password. Microsoft now refuses passwords for most personal mailboxes: then only signing in with Microsoft helps.',
  },
  {
    id: 'ovh',
    name: 'OVHcloud',
    domains: [],
    imap: imaps('ssl0.ovh.net'),
    smtp: smtps('ssl0.ovh.net'),
    appPasswordGuidance:
      'Use the password of the mailbox. You can set it in the OVHcloud control panel under Web Cloud → Emails → your domain.',
  },
  {
    id: 'posteo',
    name: 'Posteo',
    domains: ['posteo.de', 'posteo.net', 'posteo.org', 'posteo.eu', 'posteo.at', 'posteo.ch'],
    imap: imaps('posteo.de'),
    smtp: smtps('posteo.de'),
    appPasswordGuidance:
      'Use your Posteo password. If it is refused, turn off the additional mailbox protection in Posteo under Settings → Password and security: it locks mail programs out.',
  },
  {
    id: PROTON_BRIDGE_PRESET_ID,
    name: 'Proton Bridge',
    domains: ['proton.me', 'protonmail.com', 'protonmail.ch', 'pm.me'],
    imap: { host: '127.0.0.1', port: 1143, security: 'starttls' },
    smtp: { host: '127.0.0.1', port: 1025, security: 'starttls' },
    appPasswordGuidance:
      'Start Proton Bridge on this computer, choose “Mailbox details” and paste the password shown there. You will be asked once to confirm the fingerprint of Bridge’s certificate: compare it with the one that “Export TLS certificates” in Bridge’s advanced settings saves.',
  },
  {
    id: 'qq',
    name: 'QQ Mail',
    domains: ['qq.com', 'foxmail.com'],
    imap: imaps('imap.qq.com'),
    smtp: smtps('smtp.qq.com'),
    appPasswordGuidance:
      'On mail.qq.com open Settings → Account and turn on IMAP/SMTP. Confirm by text message and paste the authorisation code here.',
  },
  {
    id: 'rackspace',
    name: 'Rackspace Email',
    domains: [],
    imap: imaps('secure.emailsrvr.com'),
    smtp: smtps('secure.emailsrvr.com'),
    appPasswordGuidance:
      'Use the password of the mailbox. Your administrator can set it in the Rackspace control panel under Mailboxes.',
  },
  {
    id: 'runbox',
    name: 'Runbox',
    domains: ['runbox.com', 'runbox.no'],
    imap: imaps('mail.runbox.com'),
    smtp: smtps('mail.runbox.com'),
    appPasswordGuidance:
      'In Runbox open Account → Account Security → App Passwords, create one for IMAP and SMTP and paste it here.',
  },
  {
    id: 'seznam',
    name: 'Seznam Email',
    domains: ['seznam.cz', 'email.cz', 'post.cz', 'spoluzaci.cz'],
    imap: imaps('imap.seznam.cz'),
    smtp: smtps('smtp.seznam.cz'),
    appPasswordGuidance:
      'In Seznam Email open Nastavení → POP3/IMAP and allow access. With two-step sign-in, create a password for applications in your Seznam profile.',
  },
  {
    id: 'sfr',
    name: 'SFR Mail',
    domains: ['sfr.fr', 'neuf.fr'],
    imap: imaps('imap.sfr.fr'),
    smtp: smtps('smtp.sfr.fr'),
    appPasswordGuidance:
      'SFR has no separate app passwords: use the password of this SFR mailbox. You can renew it in your SFR customer area.',
  },
  {
    id: 't-online',
    name: 'T-Online',
    domains: ['t-online.de', 'magenta.de'],
    imap: imaps('secureimap.t-online.de'),
    smtp: smtps('securesmtp.t-online.de'),
    appPasswordGuidance:
      'In the Telekom customer centre open Passwörter → “Passwort für E-Mail-Programme”, set one and paste it here. The Telekom login itself won’t work.',
  },
  {
    id: 'virgin-media',
    name: 'Virgin Media',
    domains: ['virginmedia.com', 'ntlworld.com', 'blueyonder.co.uk', 'virgin.net'],
    imap: imaps('imap.virginmedia.com'),
    smtp: smtps('smtp.virginmedia.com'),
    appPasswordGuidance:
      'In Virgin Media Mail open Settings → Security → App passwords, add one for Tavren Mail and paste it here.',
  },
  {
    id: 'web-de',
    name: 'WEB.DE',
    domains: ['web.de'],
    imap: imaps('imap.web.de'),
    smtp: submission('smtp.web.de'),
    appPasswordGuidance:
      'In WEB.DE open E-Mail → Einstellungen → POP3/IMAP Abruf and allow access. With two-factor sign-in, create an “Anwendungsspezifisches Passwort” under Mein Account → Sicherheitsoptionen.',
  },
  {
    id: 'yahoo',
    name: 'Yahoo Mail',
    domains: [
      'yahoo.com',
      'ymail.com',
      'rocketmail.com',
      'yahoo.ca',
      'yahoo.co.in',
      'yahoo.co.uk',
      'yahoo.com.au',
      'yahoo.com.br',
      'yahoo.de',
      'yahoo.es',
      'yahoo.fr',
      'yahoo.ie',
      'yahoo.in',
      'yahoo.it',
    ],
    imap: imaps('imap.mail.yahoo.com'),
    smtp: smtps('smtp.mail.yahoo.com'),
    appPasswordGuidance:
      'On login.yahoo.com/account/security choose “Generate and manage app passwords”, create one for Tavren Mail and paste it here.',
  },
  {
    id: 'yandex',
    name: 'Yandex Mail',
    domains: ['yandex.com', 'yandex.ru', 'yandex.by', 'yandex.kz', 'ya.ru'],
    imap: imaps('imap.yandex.com'),
    smtp: smtps('smtp.yandex.com'),
    appPasswordGuidance:
      'In Yandex Mail open All settings → Email clients and allow IMAP. Then create an app password of the type Mail on id.yandex.com under Security.',
  },
  {
    id: 'zoho-free',
    name: 'Zoho Mail (personal)',
    domains: ['zoho.com', 'zohomail.com'],
    imap: imaps('imap.zoho.com'),
    smtp: smtps('smtp.zoho.com'),
    appPasswordGuidance:
      'In Zoho Mail open Settings → Mail Accounts and turn on IMAP access. Then create a password on accounts.zoho.com under Security → App Passwords.',
  },
  {
    id: 'zoho-org',
    name: 'Zoho Mail (organisation)',
    domains: [],
    imap: imaps('imappro.zoho.com'),
    smtp: smtps('smtppro.zoho.com'),
    appPasswordGuidance:
      'Your administrator must allow IMAP for the organisation. Then create a password on accounts.zoho.com under Security → App Passwords and paste it here.',
  },
];

/**
 * Built once, when the module loads, from the finished table; both indexes must therefore stand
 * below it. As a Map it has no inherited keys, so an odd id such as "constructor" finds nothing.
 */
const presetsById = new Map(PROVIDER_PRESETS.map((preset) => [preset.id, preset]));
/**
 * Makes one entry for each domain, all leading to the same row object: "aol.com" and "aim.com"
 * both give the row "aol". A row without domains adds no entry and can't be found here. A Map
 * keeps the last value given for a key, hence the reversed order. `toReversed` works on a copy,
 * whereas `reverse` would turn the exported table itself round.
 */
const presetsByDomain = new Map(
  // Backwards, so that the first row that names a domain stays.
  PROVIDER_PRESETS.toReversed().flatMap((preset) => preset.domains.map((domain) => [domain, preset] as const)),
);

export function emailDomain(email: string): string | null {
  // Trimmed before anything is measured: in "ann@ " the blank would otherwise count as a domain.
  const address = email.trim();
  const at = address.lastIndexOf('@');
  return at > 0 && at < address.length - 1 ? address.slice(at + 1).toLowerCase() : null;
}

export function lookupProviderPresetByDomain(emailOrDomain: string): ProviderPreset | null {
  const domain = emailOrDomain.includes('@') ? emailDomain(emailOrDomain) : emailOrDomain.trim().toLowerCase();
  // The first fallback is there because `domain` may be null while the map takes only text as a
  // key. The second turns the undefined of a missed key into null, so that callers have one value
  // to test for.
  return presetsByDomain.get(domain ?? '') ?? null;
}

/**
 * Finds rows that the lookup by domain can't reach, such as "zoho-org" or "gandi", which list no
 * domains. `MANUAL_PRESET_ID` gives null like an unknown id, so a caller that must tell the two
 * apart has to compare the id itself.
 */
export function lookupProviderPresetById(id: string): ProviderPreset | null {
  // The id is compared as it stands, without the trimming and lower case that a typed domain gets:
  // "ICLOUD" finds nothing.
  return presetsById.get(id) ?? null;
}

/** Tells a one-time code from the other numbers of a letter: years, amounts, orders, postcodes, telephones. */

/** Four to eight digits in a row, in groups or one in a cell, and signs such as "KXJ-92F" and "r7k2p". */
const NUMBERS = new RegExp(
  [
    String.raw`(?<!\d)(?:\d(?:\s\d){3,7}|\d{3}[ -]\d{3}|\d{4}[ -]\d{4}|\d\d[ -]\d\d[ -]\d\d|\d{4,8})(?!\d)`,
    String.raw`(?<![\p{L}\d])(?:${[
      String.raw`(?=[\d-]{0,7}[A-Z])[A-Z\d]{3,4}-[A-Z\d]{3,4}`,
      String.raw`(?=[A-Z]{0,7}\d)(?=\d{0,7}[A-Z])[A-Z\d]{5,8}`,
      String.raw`(?=[a-z]{0,7}\d)(?=\d{0,7}[a-z])[a-z\d]{5,8}`,
    ].join('|')})(?![\p{L}\d])`,
  ].join('|'),
  'gu',
);
/** Strangers write these letters, and nobody waits for the end of a long list. */
const MOST_NUMBERS = 200;
const MOST_CHARS = 20_000;
const LOOK_CHARS = 90;
/** So far below the word for it, a code may stand. */
const NEAR_CHARS = 300;

/** Other languages are written without spaces, and a number stands between their letters. */
const LETTER = String.raw`[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}]`;
const CODE = `(?:${[
  String.raw`c[oó]d(?:e|igo|ice)|k[oó]o?d|код|κωδικ|(?<!\p{L})(?:cod(?:ul)?|pin|otp|m?tan)(?!\p{L})`,
  'passwor[dt]|passcode|kennwort|transaktionsnummer|mot de passe|clave|contraseña|senha|token|hasło|şifre|парол',
  '验证码|校验码|安全代码|动态密?码|驗證碼|動態密?碼|認証コード|確認コード|認証番号|確認番号|ワンタイムパスワード',
  '인증 ?번호|인증 ?코드|확인 ?코드|보안 ?코드|رمز|קוד|कोड|ओटीपी|รหัส|mã xác',
].join('|')})`;
const CODES = new RegExp(CODE, 'giu');
/** Codes that sign nobody in. */
const OTHER_CODES = new RegExp(
  [
    String.raw`(?:${[
      'promo(?:tion(?:al)?)?|discount|coupon|voucher|gift|status|zip|post(?:al)?|country|area|error|exit|source|bar|qr',
      'branch|dress|product|article|item|tracking|booking|gutschein|rabatt|aktions|fehler|quell|artikel|buchungs|länder',
    ].join('|')})[ -]?codes?`,
    String.raw`c[oó]d(?:e|igo|ice) (?:promo|postal|de (?:réduction|descuento|desconto)|sconto|fiscale|barre)`,
    '(?:show|scan|present) (?:this|the|your) code',
    'kod (?:pocztowy|rabatowy)|รหัสไปรษณีย์|الرمز البريدي',
  ].join('|'),
  'giu',
);
const SIGN_IN = new RegExp(
  [
    'sign(?:ing)?[ -]?in|log(?:ging)?[ -]?in|verif|confirma? (?:your|tu|it)|authenti|anmeld|connexion|connecter|sesión',
    'acced|zalogow|inloggen|bevestig|logga in|giriş|вход|войти|вхід|登录|登錄|登入|ログイン|로그인|تسجيل الدخول|התחבר',
  ].join('|'),
  'iu',
);

const IS_WORDS = 'is|ist|lautet|est|es|è|é|e|to|jest|je|är|er|on|este|είναι|adalah|là|هو|הוא';
const IS = String.raw`(?:(?<!\p{L})(?:${IS_WORDS})(?!\p{L})|คือ|[:=—–-]|[是为為は])`;
const IS_BEFORE = new RegExp(String.raw`${IS}[\s"'(]*$`, 'iu');
const TYPE_IT = [
  '(?:sign|log)[ -]?in|enter(?:ing)?|type|typing|us(?:e|ing)|geben sie|gib|verwenden sie|saisissez|utilisez|introduce|escribe',
  'usa|utiliza|inserisci|digite|wpisz|введите|输入|輸入|使用',
].join('|');
const MONEY = String.raw`(?:[$€£¥₹₽₺元円원]|(?:usd|eur|gbp|chf|inr|kr|zł|руб|tl|kč|ft|rs)(?!\p{L}))`;

/** What stands right before a number or right after it, and how much that speaks for a code. */
const SIGNS: readonly (readonly [weight: number, where: 'before' | 'after', pattern: RegExp])[] = [
  // A part of something longer: a word, an amount, a date, a telephone, an address.
  [-20, 'before', new RegExp(String.raw`(?:${LETTER}-?|\d[ .,:/-]|[+/=_@&~.])$`, 'u')],
  [-20, 'after', new RegExp(String.raw`^(?:${LETTER}|[ .,:/-]\d(?!\d? ?[分秒小天時])|[/_@%+])`, 'u')],
  [-20, 'before', new RegExp(String.raw`${MONEY}\s?$`, 'iu')],
  [-20, 'after', new RegExp(String.raw`^\s?${MONEY}`, 'iu')],
  [
    -9,
    'before',
    /(?:order|auftrag|commande|pedido|ordine|заказ|ticket|invoice|rechnung|bestellung|account|konto|customer|kunde|reference|ref|case|card|version|line|©|#|(?<!\p{L})no)(?:[ -]?(?:number|nummer|nr|no|id)[ :.#-]*\n?|[ :.#-]*)$/iu,
  ],
  [-6, 'before', /(?:tel|phone|call|fax|hotline|电话|お問い合わせ|고객센터)[^\n\d]{0,12}$/iu],
  // A column of numbers.
  [-6, 'before', /(?:^|\n)[\d.,]+\n$/],
  [-6, 'after', /^\n[\d.,]+(?:\n|$)/],
  [8, 'before', new RegExp(String.raw`${CODE}\p{L}*[^\p{L}\d.]{0,6}(?:${IS}[^\p{L}\d.]{0,6})?$`, 'iu')],
  [8, 'after', new RegExp(String.raw`^["')]*\s(?:${IS}|as|als|comme|como|come|jako)\s[^.\n\d]{0,40}${CODE}`, 'iu')],
  [8, 'after', /^["')]*\sto (?:sign|log|verify|confirm|continue)/i],
  [8, 'after', new RegExp(String.raw`^ ?[(是はが은는][^.。\n\d]{0,20}${CODE}`, 'iu')],
  [5, 'before', new RegExp(String.raw`(?<!${LETTER})(?:${TYPE_IT})[\s"']*$`, 'iu')],
];
const LINE_BEGINS = /(?:^|\n)[^\p{L}\d\n]*$/u;
const LINE_ENDS = /^[^\p{L}\d\n]*(?:\n|$)/u;
const YEAR = /^(?:19|20)\d\d$/;

export interface LikelyCode {
  code: string;
  where: 'subject' | 'body';
  weight: number;
}
/** From here on it is a code. What weighs less is a guess. */
export const CERTAIN = 6;

/** With the digits that people type, and without what nobody sees. */
const plain = (text: string): string =>
  text
    .normalize('NFKC')
    .slice(0, MOST_CHARS)
    .replace(/\p{Cf}/gu, '')
    .replace(/[\u0660-\u0669\u06f0-\u06f9]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n[ \n]*/g, '\n')
    .trim()
    .replace(OTHER_CODES, '#');

function weightOf(code: string, before: string, after: string): number {
  let weight = SIGNS.reduce(
    (sum, [amount, where, pattern]) => (pattern.test(where === 'before' ? before : after) ? sum + amount : sum),
    0,
  );
  if (LINE_BEGINS.test(before)) weight += LINE_ENDS.test(after) ? 5 : 1;
  if (/^\d{6}$/.test(code)) weight += 1;
  if (YEAR.test(code) || '123456789'.startsWith(code)) weight -= 4;
  // "SAVE20"
  if (/^[a-z]{3,}\d+$/i.test(code)) return weight - 7;
  return /[a-z]/.test(code) ? weight - 4 : /[A-Z]/.test(code) ? weight - 2 : weight;
}

/** The likeliest number of a letter; of two that are as likely, the first. Null where there is none. */
export function likelyCodeIn(subject: string, body: string): LikelyCode | null {
  const title = plain(subject);
  const text = `${title}\n${plain(body)}`;
  const words = Array.from(text.matchAll(CODES), ({ index }) => index);
  const isSignIn = SIGN_IN.test(text);
  let best: LikelyCode | null = null;
  for (const { 0: number, index } of text.matchAll(NUMBERS).take(MOST_NUMBERS)) {
    const code = /[a-z]/i.test(number) ? number : number.replace(/\D/g, '');
    // "G-662190"
    const before = text.slice(Math.max(0, index - LOOK_CHARS), index).replace(/(?<![\p{L}\d])[A-Z]{1,2}-$/u, '');
    const after = text.slice(index + number.length, index + number.length + LOOK_CHARS);
    const isNear = words.some((at) => at < index && index - at < NEAR_CHARS);
    let weight = weightOf(code, before, after) + (isSignIn ? 1 : 0);
    if (isNear) weight += IS_BEFORE.test(before) ? 6 : 3;
    // "Harbour 662190"
    if (index + 6 === title.length && /^\d{6}$/.test(number) && (isSignIn || words.length > 0)) weight += 5;
    if (!best || weight > best.weight) best = { code, where: index < title.length ? 'subject' : 'body', weight };
  }
  return best;
}

/**
 * Saves every sound row of a damaged database: before, between and behind its damaged pages, and also where the pages
 * are damaged that lead to it.
 */
import type { KeyedDatabase } from './open.ts';
import { USABLE_BYTES, withPages, type Pages } from './pages.ts';
import { createSql } from './statements.ts';

type Value = string | number | bigint | Buffer | null;

interface Row {
  /** Nothing in tables without row numbers. */
  rowId: number | undefined;
  /** Of each value, as SQLite writes them. */
  types: number[];
  /** Nothing where a part of it is damaged. */
  read(): Value[] | undefined;
}

/** What a page of a tree holds. */
interface Content {
  below: number[];
  rows: Row[];
}

const INDEX_BRANCH = 2;
const TABLE_BRANCH = 5;
const INDEX_LEAF = 10;
const TABLE_LEAF = 13;
/** The first page begins with a header of the whole file. */
const FILE_HEADER_BYTES = 100;
const SCHEMA_ROOT = 1;

/** Copies the rows of these tables into the same tables of a new database. Answers whether none can be missing. */
export function salvage(to: KeyedDatabase, tables: string[], path: string, keyHex: string): boolean {
  return withPages(path, keyHex, (pages) => {
    if (!pages) return false;
    const targets = describeTables(to);
    const seen = new Set<number>();
    let isWhole = true;

    function readTree(number: number, take: (row: Row, values: Value[]) => void): void {
      if (seen.has(number)) return;
      seen.add(number);
      const content = unlessNonsense(() => contentOf(pages!, number));
      if (!content) isWhole = false;
      for (const row of content?.rows ?? []) {
        const values = row.read();
        if (values) take(row, values);
        else isWhole = false;
      }
      for (const child of content?.below ?? []) readTree(child, take);
    }

    const roots = new Map<string, number>();
    readTree(SCHEMA_ROOT, (_row, [type, name, , root]) => {
      if (type === 'table') roots.set(String(name), Number(root));
    });
    for (const name of tables) {
      const root = roots.get(name);
      // A file of an earlier version may lack a table; one whose list of tables is damaged is not whole anyway.
      if (root !== undefined) readTree(root, targets.find((target) => target.name === name)!.insert);
    }
    if (isWhole) return true;

    // What nothing leads to any more is known by its look. Deleted rows do not come back: they were cleared.
    for (let number = 2; number <= pages.count; number++) {
      if (seen.has(number)) continue;
      for (const row of unlessNonsense(() => contentOf(pages, number))?.rows ?? []) {
        const [owner, ...others] = targets.filter(({ fits }) => fits(row));
        if (!owner || others.length > 0 || !tables.includes(owner.name)) continue;
        const values = row.read();
        if (values) owner.insert(row, values);
      }
    }
    return false;
  });
}

interface Column {
  name: string;
  type: string;
  notnull: number;
  dflt_value: string | null;
  pk: number;
}

function describeTables(db: KeyedDatabase) {
  const sql = createSql(db);
  const tables = sql(`SELECT name, wr AS isWithoutRowId FROM pragma_table_list
    WHERE schema = 'main' AND type = 'table' AND name <> 'sqlite_schema'`).all() as {
    name: string;
    isWithoutRowId: number;
  }[];
  return tables.map(({ name, isWithoutRowId }) => {
    const declared = sql('SELECT * FROM pragma_table_info(?)').all(name) as Column[];
    // Without row numbers, the columns of the key come first.
    const columns = isWithoutRowId
      ? declared.toSorted((one, other) => (one.pk || Infinity) - (other.pk || Infinity) || 0)
      : declared;
    const keys = columns.filter(({ pk }) => pk > 0);
    /** It stands for the row number, which is not written twice. */
    const alias = !isWithoutRowId && keys.length === 1 && keys[0]!.type === 'INTEGER' ? keys[0] : undefined;
    const fitsColumn = (column: Column, type: number | undefined) => {
      // Added to the table after this row was written.
      if (type === undefined) return !column.notnull || column.dflt_value !== null;
      if (type === 0) return column === alias || !column.notnull;
      return column !== alias && column.type === (type < 12 ? 'INTEGER' : type % 2 === 0 ? 'BLOB' : 'TEXT');
    };
    return {
      name,
      fits: ({ rowId, types }: Row): boolean =>
        (rowId === undefined) === (isWithoutRowId === 1) &&
        types.length <= columns.length &&
        columns.every((column, index) => fitsColumn(column, types[index])),
      insert({ rowId }: Row, values: Value[]): void {
        const given = columns.slice(0, values.length);
        const names = given.map((column) => (column === alias ? 'rowid' : column.name));
        const row = values.map((value, index) => (given[index] === alias ? rowId! : value));
        if (rowId !== undefined && !alias) {
          names.push('rowid');
          row.push(rowId);
        }
        sql(`INSERT OR IGNORE INTO ${name} (${names.join()}) VALUES (${names.map(() => '?').join()})`).run(row);
      },
    };
  });
}

/** A page can be undamaged and still hold nonsense: a faulty machine may have written it. */
function unlessNonsense<Answer>(read: () => Answer): Answer | undefined {
  try {
    return read();
  } catch (error) {
    if (error instanceof RangeError) return undefined;
    throw error;
  }
}

/** Nothing for a damaged page and for one that belongs to no tree. */
function contentOf(pages: Pages, number: number): Content | undefined {
  const page = pages.read(number);
  if (!page) return undefined;
  const head = number === 1 ? FILE_HEADER_BYTES : 0;
  const kind = page[head]!;
  const isBranch = kind === TABLE_BRANCH || kind === INDEX_BRANCH;
  if (!isBranch && kind !== TABLE_LEAF && kind !== INDEX_LEAF) return undefined;
  const content: Content = { below: [], rows: [] };
  const cells = head + (isBranch ? 12 : 8);
  for (let index = 0; index < page.readUInt16BE(head + 3); index++) {
    let at = page.readUInt16BE(cells + 2 * index);
    if (isBranch) {
      content.below.push(page.readUInt32BE(at));
      at += 4;
    }
    if (kind === TABLE_BRANCH) continue;
    const size = readNumber(page, at);
    const rowId = kind === TABLE_LEAF ? readNumber(page, size.end) : undefined;
    const start = rowId?.end ?? size.end;
    content.rows.push({
      rowId: rowId?.value,
      types: typesOf(page.subarray(start)),
      read: () =>
        unlessNonsense(() => {
          const record = readRecord(pages, page, start, size.value, kind === TABLE_LEAF);
          return record && valuesOf(record);
        }),
    });
  }
  if (isBranch) content.below.push(page.readUInt32BE(head + 8));
  return content;
}

/** A long record goes on in other pages, each of which names the next. */
function readRecord(pages: Pages, page: Buffer, at: number, size: number, isTable: boolean): Buffer | undefined {
  const most = isTable ? USABLE_BYTES - 35 : Math.floor(((USABLE_BYTES - 12) * 64) / 255) - 23;
  if (size <= most) return page.subarray(at, at + size);
  const least = Math.floor(((USABLE_BYTES - 12) * 32) / 255) - 23;
  const fitting = least + ((size - least) % (USABLE_BYTES - 4));
  const here = fitting <= most ? fitting : least;
  const parts = [page.subarray(at, at + here)];
  let next = page.readUInt32BE(at + here);
  for (let left = size - here; left > 0; left -= USABLE_BYTES - 4) {
    const more = pages.read(next);
    if (!more) return undefined;
    parts.push(more.subarray(4, Math.min(4 + left, USABLE_BYTES)));
    next = more.readUInt32BE(0);
  }
  return Buffer.concat(parts);
}

/** Seven bits a byte, the highest first; a ninth byte counts whole. */
function readNumber(bytes: Buffer, at: number): { value: number; end: number } {
  let value = 0;
  for (let index = 0; index < 8; index++) {
    const byte = bytes[at + index]!;
    value = value * 128 + (byte & 127);
    if (byte < 128) return { value, end: at + index + 1 };
  }
  return { value: value * 256 + bytes[at + 8]!, end: at + 9 };
}

/** A record begins with the length of its header and the type of each value. */
function typesOf(record: Buffer): number[] {
  const header = readNumber(record, 0);
  const types: number[] = [];
  for (let at = header.end; at < header.value;) {
    const type = readNumber(record, at);
    types.push(type.value);
    at = type.end;
  }
  return types;
}

function valuesOf(record: Buffer): Value[] {
  let at = readNumber(record, 0).value;
  return typesOf(record).map((type) => {
    const length = type >= 12 ? Math.floor((type - 12) / 2) : ([0, 1, 2, 3, 4, 6, 8, 8][type] ?? 0);
    at += length;
    return valueOf(type, record.subarray(at - length, at));
  });
}

function valueOf(type: number, bytes: Buffer): Value {
  if (type >= 12) return type % 2 === 0 ? bytes : bytes.toString();
  switch (type) {
    case 0:
      return null;
    case 6:
      return bytes.readBigInt64BE();
    case 7:
      return bytes.readDoubleBE();
    case 8:
    case 9:
      return type - 8;
    default:
      return bytes.readIntBE(0, bytes.length);
  }
}

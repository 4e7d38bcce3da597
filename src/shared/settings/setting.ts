/** How settings are written down: in a table that names each once, with all that is to be known of its values. */
import { isOneOf } from '../../../bridge/values.ts';

export interface Setting<Value> {
  /** Makes a value that can be relied on of whatever is stored or asked for. Of nothing it makes the default. */
  read(raw: unknown): Value;
  /** What changes nothing when it is asked for. Anything else is stored as `read` understands it. */
  refuses?(raw: unknown): boolean;
}

export type SettingsTable<State> = { readonly [Name in keyof State]: Setting<State[Name]> };

/** The values that a table allows, by the names of its settings. */
export type StateOf<Table> = Table extends SettingsTable<infer State> ? State : never;

export const settingsTable = <State>(table: SettingsTable<State>): SettingsTable<State> => table;

export const namesIn = <State>(table: SettingsTable<State>) => Object.keys(table) as (keyof State)[];

export const stateOf = <State>(table: SettingsTable<State>, valueOf: (name: keyof State) => unknown): State =>
  Object.fromEntries(namesIn(table).map((name) => [name, valueOf(name)])) as State;

export const defaultsOf = <State>(table: SettingsTable<State>): Readonly<State> =>
  Object.freeze(stateOf(table, (name) => table[name].read(undefined)));

export const yesOrNo = (byDefault: boolean): Setting<boolean> => ({
  read: (raw) => (typeof raw === 'boolean' ? raw : byDefault),
});

export const oneOf = <Choice>(choices: readonly Choice[], byDefault: Choice): Setting<Choice> => ({
  read: (raw) => (isOneOf(choices, raw) ? raw : byDefault),
  refuses: (raw) => !isOneOf(choices, raw),
});

// How an area writes its part of the bridge: one table, with the form of each operation. A channel's name follows from
// the operation's key; only a name that doesn't follow is written out as well.

export type Form = (...args: never[]) => unknown

/** What the compiler knows of an operation. At run time, there is nothing but the channel's name, a text. */
interface Operation<Kind, F, Name> {
  readonly kind: Kind
  readonly form: F
  readonly name: Name
}

export type Asked<F, Name = string> = Operation<'asked', F, Name>
export type Told<F, Name = string> = Operation<'told', F, Name>
export type Heard<F, Name = string> = Operation<'heard', F, Name>

/** What a screen asks for, and gets an answer to. */
export const ask = <F extends Form>() => 'asked' as unknown as Asked<F>

/** What a screen only says. */
export const tell = <F extends Form>() => 'told' as unknown as Told<F>

/** What the main process tells the screens; the form is that of a screen's listener. */
export const news = <F extends Form>() => 'heard' as unknown as Heard<F>

type Kind = 'asked' | 'told' | 'heard'
const kindsByChannel = new Map<string, Kind>()
export const kindOf = (channel: string): Kind => kindsByChannel.get(channel)!

/** `setRole` becomes "set-role". */
type Kebab<Key extends string> = Key extends `${infer First}${infer Rest}`
  ? `${First extends Lowercase<First> ? First : `-${Lowercase<First>}`}${Kebab<Rest>}`
  : ''

/** The channel of an operation: its name for the program, and its form for the compiler. */
type Channel<AnyOperation, Name extends string> =
  AnyOperation extends Operation<infer Kind, infer F, string> ? Name & Operation<Kind, F, Name> : never

type Channels<Start extends string, Table, Others> = {
  readonly [Key in keyof Table & string]: Channel<
    Table[Key],
    Key extends keyof Others ? Others[Key] & string : `${Start}${Kebab<Key>}`
  >
}

/** The table of an area: `setRole` becomes "workspace:set-role"; `others` has the names that don't follow. */
export const channels = <
  const Start extends string,
  Table extends object,
  const Others extends { readonly [Key in keyof Table]?: string } = object,
>(
  start: Start,
  table: Table,
  others?: Others,
) => {
  const kebab = (key: string) => key.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)
  const otherNames: { [key: string]: string | undefined } = { ...others }
  const namesByKey = Object.entries(table).map(([key, kind]) => {
    const name = otherNames[key] ?? start + kebab(key)
    kindsByChannel.set(name, kind)
    return [key, name]
  })
  return Object.fromEntries(namesByKey) as Channels<Start, Table, Others>
}

/** A table's channels, with a name before each key: under "stage01", `state` becomes `stage01State`. */
export const under = <const Name extends string, Table extends object>(name: Name, table: Table) =>
  Object.fromEntries(
    Object.entries(table).map(([key, channel]) => [
      name + key.charAt(0).toUpperCase() + key.slice(1),
      channel,
    ]),
  ) as { readonly [Key in keyof Table & string as `${Name}${Capitalize<Key>}`]: Table[Key] }

/** Makes `A & B` of `A | B`: the compiler infers for a function's parameter what fits all of them. */
type Merged<Union> = (Union extends unknown ? (one: Union) => void : never) extends (all: infer All) => void
  ? All
  : never

/** Never, when the operation is of another kind. */
type NameOf<Kind, AnyOperation> =
  AnyOperation extends Operation<Kind, Form, infer Name extends string> ? Name : never
type FormOf<AnyOperation> = AnyOperation extends Operation<unknown, infer F extends Form, string> ? F : never

/** The forms of one kind of operation in all these tables, by the channels' names. */
export type FormsOf<Kind extends 'asked' | 'heard', Tables> = Merged<
  Tables extends unknown ? { [Key in keyof Tables as NameOf<Kind, Tables[Key]>]: FormOf<Tables[Key]> } : never
>

// Reads what a call asks for. What is wrong with it is told in words from which the asking assistant can mend it.

import { type SupportArgs, SupportToolError } from '../tool'

export const TOOL_NAME = /^[a-z][a-z0-9_]{1,63}$/
const PROJECT_ID = /^[A-Za-z0-9_-]{1,100}$/

export const bad = (message: string): SupportToolError => new SupportToolError('invalid_args', message)

/** Between the steps of whatever may take long. */
export function checkAborted(signal: AbortSignal): void {
  if (signal.aborted) throw new SupportToolError('cancelled', 'The call was cancelled.')
}

interface StringOptions {
  required?: boolean
  max?: number
  pattern?: RegExp
}

export function argString(
  args: SupportArgs,
  name: string,
  options: StringOptions & { required: true },
): string
export function argString(args: SupportArgs, name: string, options?: StringOptions): string | undefined
export function argString(
  args: SupportArgs,
  name: string,
  { required = false, max = 500, pattern }: StringOptions = {},
): string | undefined {
  const value = given(args, name)
  if (value === undefined) {
    if (required) throw bad(`${name} is required.`)
    return
  }
  if (typeof value !== 'string') throw bad(`${name} must be a string.`)
  if (!value) {
    if (required) throw bad(`${name} can’t be empty.`)
    return
  }
  if (value.length > max) throw bad(`${name} is too long (at most ${max} characters).`)
  if (pattern && !pattern.test(value)) throw bad(`${name} has an unexpected format.`)
  return value
}

interface Bounds {
  min: number
  max: number
}

export function argInt(args: SupportArgs, name: string, options: Bounds & { def: number }): number
export function argInt(args: SupportArgs, name: string, options: Bounds): number | undefined
export function argInt(
  args: SupportArgs,
  name: string,
  { min, max, def }: Bounds & { def?: number },
): number | undefined {
  const value = given(args, name)
  if (value === undefined) return def
  if (typeof value !== 'number' || !Number.isInteger(value)) throw bad(`${name} must be an integer.`)
  if (value < min || value > max) throw bad(`${name} must be between ${min} and ${max}.`)
  return value
}

export function argBool(args: SupportArgs, name: string): boolean | undefined {
  const value = given(args, name)
  if (value === undefined || typeof value === 'boolean') return value
  throw bad(`${name} must be true or false.`)
}

export function argEnum<Value extends string>(
  args: SupportArgs,
  name: string,
  values: readonly Value[],
): Value | undefined {
  const value = given(args, name)
  if (value === undefined) return
  const known = values.find(each => each === value)
  if (!known) throw bad(`${name} must be one of: ${values.join(', ')}.`)
  return known
}

export const projectIdOf = (args: SupportArgs): string =>
  argString(args, 'projectId', { required: true, max: 100, pattern: PROJECT_ID })

const given = (args: SupportArgs, name: string): unknown =>
  Object.hasOwn(args, name) ? (args[name] ?? undefined) : undefined

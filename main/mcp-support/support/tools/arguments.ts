// Reads the arguments of a call. The messages of failures are for the assistant that has made the call, so that it can correct it.

import { type SupportArgs, SupportToolError } from '../tool'

export const TOOL_NAME = /^[a-z][a-z0-9_]{1,63}$/
const PROJECT_ID = /^[A-Za-z0-9_-]{1,100}$/

/** The error for arguments that can't be used. */
export const bad = (message: string): SupportToolError => new SupportToolError('invalid_args', message)

/** To call between the steps of work that takes long, so that it stops when the call is cancelled. */
export function checkAborted(signal: AbortSignal): void {
  if (signal.aborted) throw new SupportToolError('cancelled', 'The call was cancelled.')
}

/** The arguments with their types, which were checked before. Null and "" count as left out. */
export const givenArgs = <Given extends object>(args: SupportArgs): Given =>
  Object.fromEntries(Object.entries(args).filter(([, value]) => value !== null && value !== '')) as Given

export function projectIdOf(args: SupportArgs): string {
  const id = String(args.projectId)
  if (!PROJECT_ID.test(id)) throw bad('projectId has an unexpected format.')
  return id
}

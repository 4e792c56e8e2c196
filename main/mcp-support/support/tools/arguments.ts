// Reads what a call asks for. What is wrong with it is told in words from which the asking assistant can mend it.

import { type SupportArgs, SupportToolError } from '../tool'

export const TOOL_NAME = /^[a-z][a-z0-9_]{1,63}$/
const PROJECT_ID = /^[A-Za-z0-9_-]{1,100}$/

export const invalidArgs = (message: string): SupportToolError =>
  new SupportToolError('invalid_args', message)

/** Between the steps of whatever may take long. */
export function checkAborted(signal: AbortSignal): void {
  if (signal.aborted) throw new SupportToolError('cancelled', 'The call was cancelled.')
}

/** What a call says, whose form was checked before: null and "" say nothing. */
export const givenArgs = <Given extends object>(args: SupportArgs): Given =>
  Object.fromEntries(Object.entries(args).filter(([, value]) => value !== null && value !== '')) as Given

export function projectIdOf(args: SupportArgs): string {
  const id = String(args.projectId)
  if (!PROJECT_ID.test(id)) throw invalidArgs('projectId has an unexpected format.')
  return id
}

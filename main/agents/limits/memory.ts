// Which subscriptions have reached their usage limit, and until when, so that turns don't try them in vain. It outlives the
// application. A harness is the program that an agent runs in, as Claude Code.

import { type Fields, fieldsOf, textOf } from '../../../common/json'
import type { Lack } from '../../../common/who-can'
import { heldSetting } from '../../core/settings-file'
import type { LimitedProduct } from '../products'
import { defaultLimitUntil, parseResetAt } from './reset-time'

const LONGEST_DETAIL = 500

/** A time that is nearer than this isn't the end of the limit: the program has printed the time of its answer. */
const SOONEST_RESET_MS = 30_000

const file = heldSetting<Fields>('harness-limits.json', fieldsOf)

/** A limit that runs is never shortened. */
export function rememberHarnessLimit(product: LimitedProduct, error: string | null, now = Date.now()): void {
  const detail = (error ?? '').trim()
  const rememberedUntil = untilMs(product, now)
  const resetInError = parseResetAt(detail, now)
  const isResetKnown = resetInError !== null && resetInError > now + SOONEST_RESET_MS
  const until = new Date(
    isResetKnown
      ? Math.max(resetInError, rememberedUntil ?? 0)
      : (rememberedUntil ?? defaultLimitUntil(detail, now)),
  )
  const entry = {
    until: until.toISOString(),
    hitAt: new Date(now).toISOString(),
    detail: detail.slice(0, LONGEST_DETAIL),
  }
  file.set({ ...file.get(), [product]: entry })
}

/** The agent has just worked, or has another account now. */
export function forgetHarnessLimit(product: string): void {
  const { [product]: forgotten, ...others } = file.get()
  if (forgotten !== undefined) file.set(others)
}

/** When the product's limit ends. Null when it can be used. */
export function untilMs(product: LimitedProduct, now = Date.now()): number | null {
  const until = textOf(fieldsOf(file.get()[product]).until)
  if (until === null) return null
  const time = Date.parse(until)
  if (time > now) return time
  forgetHarnessLimit(product)
  return null
}

export const isHarnessLimited = (product: LimitedProduct): boolean => untilMs(product) !== null

/** Without `until` when the limit has ended just now. */
export function overLimit(product: LimitedProduct): Lack {
  const until = untilMs(product)
  return {
    toolId: product,
    why: 'over_limit',
    ...(until !== null && { until: new Date(until).toISOString() }),
  }
}

// Which subscriptions have reached their usage limit, and until when, so that turns don't try them in vain. It outlives the
// application.

import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { formatWhen } from '../../../common/times'
import { shell } from '../../core/shell'
import type { LimitedProduct } from '../products'
import { type Fields, fieldsOf, parseFields, textOf } from '../program/json'
import { defaultLimitUntil, parseResetAt } from './reset-time'

const LONGEST_DETAIL = 500

/** A time so near is that of the answer itself. */
const SOONEST_RESET_MS = 30_000

let held: { file: string; limits: Fields } | null = null

function limits(): Fields {
  const file = join(shell().app.path('userData'), 'harness-limits.json')
  if (held?.file !== file) held = { file, limits: read(file) }
  return held.limits
}

function read(file: string): Fields {
  try {
    return parseFields(readFileSync(file, 'utf8').trim()) ?? {}
  } catch {
    return {}
  }
}

function save(next: Fields): void {
  limits()
  held!.limits = next
  try {
    mkdirSync(dirname(held!.file), { recursive: true })
    replaceFile(held!.file, `${JSON.stringify(next, null, 2)}\n`)
  } catch {
    // What is held in memory stays in force.
  }
}

export interface RememberedLimit {
  until: Date
  /** No limit was running before. */
  fresh: boolean
  untilLabel: string
}

/** A limit that runs is never shortened. */
export function rememberHarnessLimit(
  product: LimitedProduct,
  error: string | null,
  now = Date.now(),
): RememberedLimit {
  const detail = (error ?? '').trim()
  const running = untilMs(product, now)
  const told = parseResetAt(detail, now)
  const reset = told !== null && told > now + SOONEST_RESET_MS ? told : null
  const until = new Date(reset ? Math.max(reset, running ?? 0) : (running ?? defaultLimitUntil(detail, now)))
  const entry = {
    until: until.toISOString(),
    hitAt: new Date(now).toISOString(),
    detail: detail.slice(0, LONGEST_DETAIL),
  }
  save({ ...limits(), [product]: entry })
  return { until, fresh: running === null, untilLabel: formatWhen(until.toISOString()) }
}

/** It has just worked, or has another account now. */
export function forgetHarnessLimit(product: string): void {
  const { [product]: forgotten, ...others } = limits()
  if (forgotten !== undefined) save(others)
}

/** Null when the product can be used. */
export function untilMs(product: LimitedProduct, now = Date.now()): number | null {
  const until = textOf(fieldsOf(limits()[product]).until)
  if (until === null) return null
  const time = Date.parse(until)
  if (time > now) return time
  forgetHarnessLimit(product)
  return null
}

export const isHarnessLimited = (product: LimitedProduct, now?: number): boolean =>
  untilMs(product, now) !== null

export function formatHarnessLimitUntil(product: LimitedProduct, now?: number): string | null {
  const until = untilMs(product, now)
  return until === null ? null : formatWhen(new Date(until).toISOString())
}

// Agents get the values of the user's secrets in their environment. None of them may end in a commit: what was pushed once
// can't be taken back.

import { isSecret, readInside, type Tree } from '../../../git'
import { secretsGiven, vaultValues } from '../../../session'
import { isCredential, isPublic } from '../../common/deploying/setup/names'
import type { Drive } from '../../common/drive'

const SHORTEST = 8
const SHORTEST_PHRASE = 16
const NAMED = 3

/** "production", "eu-west-1", "https://shop.example.com": code is full of them. */
const WORDS = /^(?:[a-z]{1,20}|\d{1,12})(?:[\s\-_./:@]+(?:[a-z]{1,20}|\d{1,5}))*$/i

/** "https://api.example.com/v1", "info@shop24.example": the code has to say where it turns to. */
const ADDRESS = /^(?:https?:\/\/|[\w.+-]+@)[a-z\d.-]+\.[a-z]{2,}(?::\d+)?(?:\/v\d+)?\/?$/i

/** "STRIPE_PUBLISHABLE_KEY", "GOOGLE_CLIENT_ID": pages have to name them, whatever builds these, and everybody can read them there. */
const FOR_PAGES = /(?:^|_)(?:(?:PUBLISHABLE|PUBLIC|ANON|SITE)_KEY|CLIENT_ID)$/i

/** Several words may be a pass phrase, when their name says so. */
const isRecognizable = (name: string, value: string): boolean =>
  value.length >= SHORTEST &&
  !isPublic(name) &&
  !FOR_PAGES.test(name) &&
  (isCredential(name) || !ADDRESS.test(value)) &&
  (!WORDS.test(value) || (isCredential(name) && value.length >= SHORTEST_PHRASE && /[^a-z]/i.test(value)))

/** A key of several lines is written in many ways: its longest line is in each of them. */
const longestLine = (value: string): string =>
  value.split(/\r?\n/).reduce((longest, line) => (line.length > longest.length ? line : longest), '')

const recognizableSecrets = (secrets: readonly { name: string; value: string }[]) =>
  secrets
    .map(({ name, value }) => ({ name, value: longestLine(value).trim() }))
    .filter(({ name, value }) => isRecognizable(name, value))

/** The vault's values that hold up a push: only sure keys, since the user's own commits are pushed, too. */
export const secretsToGuard = async () =>
  recognizableSecrets(await vaultValues()).filter(
    ({ name, value }) => isCredential(name) || /(?:^|_)KEY$/i.test(name) || RANDOM.test(value),
  )

const RANDOM = /^(?=.*\d)(?=.*[a-z])[\w+/=.-]{24,}$/i

export interface Leak {
  /** "src/pay.js:12" */
  place: string
  /** The name of the secret. */
  name: string
}

interface LeakSearch {
  /** The files that are to be committed; without them, all that have changed. */
  paths?: readonly string[]
  /** A merge is under way: what it brings is known already. */
  merges?: boolean
}

/** Where a value stands that the commit `since` didn't have in that file. */
export async function leaksIn(
  tree: Tree,
  { env }: Pick<Drive, 'env'>,
  since: string | null,
  { paths, merges = false }: LeakSearch = {},
): Promise<Leak[]> {
  const secrets = recognizableSecrets(
    Object.entries(secretsGiven(env)).map(([name, value]) => ({ name, value })),
  )
  if (!secrets.length) return []
  // An earlier turn's, which the application's end has cut off.
  const taken = merges ? null : await tree.takeBackSecrets()
  const from = taken?.before ?? since
  // What was taken back may have had a merge above it: of the base branch, or of what others have pushed to this one.
  const merged = [`refs/heads/${tree.base}`, `refs/remotes/origin/${tree.branch}`]
  const known = [...(from ? [from] : []), ...(merges ? ['MERGE_HEAD'] : []), ...merged]
  const leaks: Leak[] = []
  for (const path of new Set([...(paths ?? (await tree.changed(from))), ...(taken?.files ?? [])])) {
    // These stay out of every commit.
    const text = isSecret(path) ? null : await readInside(tree.path, path).catch(() => null)
    const found = text === null ? [] : secrets.filter(({ value }) => text.includes(value))
    if (!text || !found.length) continue
    // An agent may have concluded the merge itself.
    const old = await Promise.all(known.map(commit => tree.was(path, commit).catch(() => null)))
    for (const { name, value } of found) {
      if (old.some(held => held?.includes(value))) continue
      const line = text.slice(0, text.indexOf(value)).split('\n').length
      leaks.push({ place: `${path}:${line}`, name })
    }
  }
  // Commits of the agent's own would be pushed with the next one, and have the value for good.
  if (leaks.length && from && (await tree.head()) !== from) await tree.uncommit(from)
  return leaks
}

const listed = (leaks: readonly Leak[]) => leaks.map(({ place, name }) => `${place} has the value of ${name}`)

/** For the user; null: there are none. */
export function leakReason(leaks: readonly Leak[]): string | null {
  if (!leaks.length) return null
  const more = leaks.length > NAMED ? ` (and ${leaks.length - NAMED} more)` : ''
  return `${listed(leaks.slice(0, NAMED)).join(', ')}${more}. Nothing is committed until the code reads it from the environment.`
}

/** For the agent that has written them. */
export const leakPrompt = (leaks: readonly Leak[]): string =>
  [
    'Your work can’t be committed like this: values of the user’s secrets stand in it.',
    listed(leaks)
      .map(leak => `- ${leak}`)
      .join('\n'),
    'Have the code read each from the environment variable of that name, and leave its value nowhere, not in tests, examples or comments either. Then end as before.',
  ].join('\n\n')

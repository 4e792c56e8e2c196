// Finds values of the user's secrets in files that are about to be committed. Agents get these values in their environment, and
// what was pushed once can't be taken back.

import { isSecret, readInside, type Tree } from '../../../git'
import { secretsGiven, vaultValues } from '../../../session'
import { isCredential, isPublic } from '../../common/deploying/setup/names'
import type { Drive } from '../../common/drive'

/** In characters. Code has shorter values by chance. */
const SHORTEST_SECRET = 8
const SHORTEST_PHRASE = 16

/** How many places a reason names before it says "(and 2 more)". */
const MOST_NAMED = 3

/** "production", "eu-west-1", "https://shop.example.com": code is full of such words. */
const WORDS = /^(?:[a-z]{1,20}|\d{1,12})(?:[\s\-_./:@]+(?:[a-z]{1,20}|\d{1,5}))*$/i

/** "https://api.example.com/v1", "info@shop24.example": the code has to say where it turns to. */
const ADDRESS = /^(?:https?:\/\/|[\w.+-]+@)[a-z\d.-]+\.[a-z]{2,}(?::\d+)?(?:\/v\d+)?\/?$/i

/**
 * "STRIPE_PUBLISHABLE_KEY", "GOOGLE_CLIENT_ID": pages have to name them, whatever builds these, and everybody can read them
 * there.
 */
const FOR_PAGES = /(?:^|_)(?:(?:PUBLISHABLE|PUBLIC|ANON|SITE)_KEY|CLIENT_ID)$/i

/**
 * Whether the value gives a secret away wherever it stands. Words and addresses don't, unless the name speaks of a credential.
 */
function isRecognizable(name: string, value: string): boolean {
  if (value.length < SHORTEST_SECRET || isPublic(name) || FOR_PAGES.test(name)) return false
  const isNamedCredential = isCredential(name)
  if (ADDRESS.test(value) && !isNamedCredential) return false
  if (!WORDS.test(value)) return true
  const isPassPhrase = value.length >= SHORTEST_PHRASE && /[^a-z]/i.test(value)
  return isNamedCredential && isPassPhrase
}

/** Code may write a key of several lines in many ways: its longest line stands in each of them. */
const longestLine = (value: string): string =>
  value.split(/\r?\n/).reduce((longest, line) => (line.length > longest.length ? line : longest), '')

/** Those secrets that are worth searching for, each by the line that gives it away. */
const recognizableSecrets = (secrets: readonly { name: string; value: string }[]) =>
  secrets
    .map(({ name, value }) => ({ name, value: longestLine(value).trim() }))
    .filter(({ name, value }) => isRecognizable(name, value))

/** "sk4f9Xw2…": a long value of letters and digits, as only generated keys have. */
const RANDOM = /^(?=.*\d)(?=.*[a-z])[\w+/=.-]{24,}$/i

/** The vault's values that hold up a push. Only certain keys do, since the user's own commits are pushed as well. */
export const secretsToGuard = async () =>
  recognizableSecrets(await vaultValues()).filter(
    ({ name, value }) => isCredential(name) || /(?:^|_)KEY$/i.test(name) || RANDOM.test(value),
  )

export interface Leak {
  /** "src/pay.js:12" */
  place: string
  /** The name of the secret. */
  name: string
}

interface LeakSearch {
  /** The files that are to be committed. Without them, all are searched that have changed, but for the user's own. */
  paths?: readonly string[]
  /** A merge is under way. Values that it brings along were committed before, and don't count. */
  merges?: boolean
}

/**
 * Where files have a secret's value that wasn't committed in them before. `since` is the last commit before the agent's turn:
 * when a value is found, the agent's own commits behind it are undone.
 */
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

  // Commits with secrets, which an earlier turn has left when the application's end cut it off, are undone first.
  const undone = merges ? null : await tree.takeBackSecrets()
  const from = undone?.before ?? since

  // The base branch, and what others have pushed to this one, may have been merged meanwhile, also by the agent itself.
  const committedBefore = [
    ...(from ? [from] : []),
    ...(merges ? ['MERGE_HEAD'] : []),
    `refs/heads/${tree.base}`,
    `refs/remotes/origin/${tree.branch}`,
  ]

  const leaks: Leak[] = []
  const users = paths ? [] : (await tree.uncommitted()).users
  const changed = paths ?? (await tree.changedFiles(from)).filter(path => !users.includes(path))
  const pathsToSearch = new Set([...changed, ...(undone?.files ?? [])])
  for (const path of pathsToSearch) {
    // Files that are secret as a whole stay out of every commit.
    const text = isSecret(path) ? null : await readInside(tree.path, path).catch(() => null)
    const secretsInFile = text === null ? [] : secrets.filter(({ value }) => text.includes(value))
    if (!text || !secretsInFile.length) continue

    const oldTexts = await Promise.all(
      committedBefore.map(commit => tree.contentAt(path, commit).catch(() => null)),
    )
    for (const { name, value } of secretsInFile) {
      if (oldTexts.some(oldText => oldText?.includes(value))) continue
      const line = text.slice(0, text.indexOf(value)).split('\n').length
      leaks.push({ place: `${path}:${line}`, name })
    }
  }

  // Commits of the agent's own would be pushed with the next one, and have the value for good.
  if (leaks.length && from && (await tree.head()) !== from) await tree.uncommit(from)
  return leaks
}

const describeLeak = ({ place, name }: Leak) => `${place} has the value of ${name}`

/** Tells the user why nothing is committed. Null: there are no leaks. */
export function leakReason(leaks: readonly Leak[]): string | null {
  if (!leaks.length) return null
  const named = leaks.slice(0, MOST_NAMED).map(describeLeak).join(', ')
  const more = leaks.length > MOST_NAMED ? ` (and ${leaks.length - MOST_NAMED} more)` : ''
  return `${named}${more}. Nothing is committed until the code reads it from the environment.`
}

/** Asks the agent that has written them to take them out. */
export const leakPrompt = (leaks: readonly Leak[]): string =>
  [
    'Your work can’t be committed like this: values of the user’s secrets stand in it.',
    leaks.map(leak => `- ${describeLeak(leak)}`).join('\n'),
    'Have the code read each from the environment variable of that name, and leave its value nowhere, not in tests, examples or comments either. Then end as before.',
  ].join('\n\n')

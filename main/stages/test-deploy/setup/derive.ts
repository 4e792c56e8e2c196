// What the application needs to be told when it starts, and what of that can be worked out without asking anybody.

import { randomBytes } from 'node:crypto'
import { posix } from 'node:path'
import { siteOrigin } from '../../../core/config'
import type { ComposeModel } from '../../../deploy/compose/model'
import {
  deployedEnvironment,
  ENVIRONMENT_VARIABLE,
  isAppSecret,
  isCredential,
  isProviders,
  isPublic,
  PORT_VARIABLE,
} from '../../common/deploying/setup/names'
import {
  builtUrl,
  rewriteLocal,
  type ServiceSummary,
  servicesOf,
} from '../../common/deploying/setup/services'
import { EXAMPLE_FILES, isVariableName, linesOf, parseVariable } from '../../common/deploying/setup/variables'
import type { VariableNeed } from '../records'

// ── What is needed ───────────────────────────────────────────────────────────────────────────────────────────────

/** Null when there is no such file in the repository. */
export type ReadFile = (path: string) => Promise<string | null>

/** Named by the example files and the compose file of a repository. */
export async function variableNeeds(read: ReadFile, composeFile: string | null): Promise<VariableNeed[]> {
  const needs = new Map<string, VariableNeed>()
  const add = (need: VariableNeed) => needs.has(need.name) || needs.set(need.name, need)
  for (const place of new Set(['.', posix.dirname(composeFile ?? '.')])) {
    for (const need of parseExample(await firstExample(read, place))) add(need)
  }
  const compose = composeFile && (await read(composeFile))
  for (const name of referencesIn(compose || '')) add({ name, example: null })
  return [...needs.values()]
}

async function firstExample(read: ReadFile, place: string): Promise<string> {
  for (const file of EXAMPLE_FILES) {
    const text = await read(posix.join(place, file))
    if (text !== null) return text
  }
  return ''
}

function parseExample(text: string): VariableNeed[] {
  return [...linesOf(text)].flatMap(([line]) => {
    const { name, value } = parseVariable(line)
    // People also write what belongs there: "KEY=# ask Ana".
    return isVariableName(name) ? { name, example: /^[^=]*=\s*#/.test(line) ? null : value || null } : []
  })
}

/** "$NAME", "${NAME}" and "${NAME:?…}"; whatever has a default isn't needed. */
function referencesIn(compose: string): string[] {
  const text = compose.replace(/^[ \t]*#.*$/gm, '').replaceAll('$$', '')
  return [...text.matchAll(/\$(?:([A-Za-z_]\w*)|\{([A-Za-z_]\w*)(?:\}|:?\?))/g)].map(
    ([, bare, name]) => (bare ?? name)!,
  )
}

// ── What can be worked out ───────────────────────────────────────────────────────────────────────────────────────

export interface DeriveFrom {
  hostname: string
  https: boolean
  containerPort: number | null
  model: ComposeModel | null
  /** What is set already. */
  set: Readonly<Record<string, string>>
  /** Names of those that nobody has typed. */
  derived?: readonly string[]
  /** A version has passed with what is set: it leads to the product's own database, say, also where the example has the same. */
  isProven?: boolean
  /**
   * The variables of the version that runs on the host, when another computer has deployed it: what was generated for
   * it must stay, or its data can't be decrypted. Where this computer did, a variable that isn't set was taken out on
   * purpose.
   */
  running?: Readonly<Record<string, string>>
}

export interface Derived {
  values: Record<string, string>
  /** "the test address" */
  reasons: Record<string, string>
  /** Those that nobody can know but the user. */
  needs: VariableNeed[]
}

export function derive(needs: readonly VariableNeed[], from: DeriveFrom): Derived {
  const services = servicesOf(from.model, from.set)
  const derived: Derived = { values: {}, reasons: {}, needs: [] }
  for (const need of needs) {
    const current = Object.hasOwn(from.set, need.name) ? from.set[need.name] : undefined
    // Saved as it stood in the example, it was never decided; and what follows the address and the port goes on following them.
    const isOpen =
      current === undefined ||
      (current === need.example && !from.isProven) ||
      (from.derived?.includes(need.name) && RULES.some(({ names }) => names.test(need.name)))
    if (!isOpen) continue
    const example = need.example && !PLACEHOLDER.test(need.example) ? need.example : null
    const [value, reason] = valueFor({ ...from, ...need, example, services }) ?? []
    if (value !== undefined && value === current) continue
    if (value && reason) {
      derived.values[need.name] = value
      derived.reasons[need.name] = reason
    } else if (current === undefined || current === need.example) {
      derived.needs.push(need)
    }
  }
  return derived
}

/** Such a text stands for a value that only the user has. */
const PLACEHOLDER =
  /^(?:change[-_ ]?me|todo|tbd|x{3,}.*|\.{3}|…|null|undefined|<.*>|\[[^"']*[a-z][^"']*\]|your[-_ ].*|.*[-_ ]here|replace[-_ ]?me.*|(?:sk|pk|rk)_(?:test|live)_.*)$/i

interface Wanted extends DeriveFrom {
  name: string
  example: string | null
  services: readonly ServiceSummary[]
}

interface Rule {
  names: RegExp
  reason: string
  value: (wanted: Wanted) => string | number | null
}

const ADDRESS = 'the test address'
/** Deployed by another computer. */
export const RUNNING = 'the version that runs now'
const GENERATED = 'generated (random, kept encrypted)'
const originOf = ({ https, hostname }: Wanted) => hostname && siteOrigin(https, hostname)
/** Some applications listen at the address that they are given. */
const listensEverywhere = ({ example }: Wanted) => example === '0.0.0.0' || example === '::'

/** The first that fits counts. */
const RULES: Rule[] = [
  {
    names:
      /^(?:(?:NEXT_PUBLIC|NUXT_PUBLIC|VITE|REACT_APP|PUBLIC|EXPO_PUBLIC)_)?(?:APP|BASE|SITE|WEB|FRONTEND|PUBLIC|ROOT|CANONICAL|HOST|EXTERNAL|SERVER)_URL$|^(?:BETTER_AUTH_URL|NEXTAUTH_URL|AUTH_URL|KEYCLOAK_FRONTEND_URL|ORIGIN|PUBLIC_ORIGIN|URL)$/,
    reason: ADDRESS,
    value: originOf,
  },
  {
    names:
      /^(?:DJANGO_)?ALLOWED_HOSTS$|^(?:APP|SITE|SERVER|PUBLIC)_(?:DOMAIN|HOST|HOSTNAME)$|^(?:DOMAIN|VIRTUAL_HOST|SERVER_NAME)$/,
    reason: ADDRESS,
    value: wanted => {
      if (listensEverywhere(wanted) || !wanted.hostname) return null
      return wanted.name.includes('ALLOWED_HOSTS') ? `${wanted.hostname},localhost` : wanted.hostname
    },
  },
  {
    names: /^(?:DJANGO_)?CSRF_TRUSTED_ORIGINS$|^(?:CORS|ALLOWED|TRUSTED)_ORIGINS?$|^CORS_ALLOWED_ORIGINS$/,
    reason: ADDRESS,
    value: originOf,
  },
  {
    names: /^(?:AUTH|NEXTAUTH)_TRUST_HOST$/,
    reason: 'behind Plovin’s proxy',
    value: () => 'true',
  },
  {
    names: /^(?:MAIL|EMAIL|SMTP)_FROM(?:_ADDRESS)?$/,
    reason: ADDRESS,
    value: ({ hostname }) => hostname && `no-reply@${hostname}`,
  },
  {
    names: PORT_VARIABLE,
    reason: 'the container port',
    value: ({ containerPort }) => containerPort,
  },
  {
    names: ENVIRONMENT_VARIABLE,
    reason: 'a deployed environment',
    value: ({ name, example }) =>
      example && !/^(?:dev|local|test)/i.test(example) ? example : deployedEnvironment(name),
  },
]

function valueFor(wanted: Wanted): [value: string, reason: string] | null {
  const { name, example, services, running } = wanted
  for (const { names, reason, value } of RULES) {
    const found = names.test(name) && value(wanted)
    if (found) return [String(found), reason]
  }
  // Another computer has set it up: what it has generated and what was typed there go on.
  if (running?.[name]) return [running[name], RUNNING]
  if (isAppSecret(name)) return [randomSecret(name, example), GENERATED]
  // A visitor's browser knows no service.
  const found = isPublic(name)
    ? null
    : ((example && rewriteLocal(example, services)) ?? builtUrl(name, services))
  if (found) return [found.value, `the compose service ${found.service}`]
  const isKnown =
    example &&
    !isCredential(name) &&
    !isProviders(name) &&
    !/:\/\/(?:[^/?#]*@)?(?:localhost|127\.0\.0\.1)/.test(example)
  return isKnown ? [example, '.env.example'] : null
}

function randomSecret(name: string, example: string | null): string {
  const bytes = randomBytes(32)
  const isBase64 = name === 'APP_KEY' || example?.startsWith('base64:')
  return isBase64 ? `base64:${bytes.toString('base64')}` : bytes.toString('hex')
}

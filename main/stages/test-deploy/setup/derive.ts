// Finds the environment variables that the product needs, and works out values for them where that is possible without asking
// the user.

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

/** Reads a file of the repository. Null: there is none at that path. */
export type ReadFile = (path: string) => Promise<string | null>

/** The variables that the repository's example files (such as ".env.example") and its compose file name. */
export async function variableNeeds(read: ReadFile, composeFile: string | null): Promise<VariableNeed[]> {
  const needs = new Map<string, VariableNeed>()
  const add = (need: VariableNeed) => needs.has(need.name) || needs.set(need.name, need)
  for (const folder of new Set(['.', posix.dirname(composeFile ?? '.')])) {
    for (const need of parseExample(await firstExample(read, folder))) add(need)
  }
  const compose = composeFile && (await read(composeFile))
  for (const name of referencesIn(compose || '')) add({ name, example: null })
  return [...needs.values()]
}

/** The text of the folder's example file, or an empty one. */
async function firstExample(read: ReadFile, folder: string): Promise<string> {
  for (const file of EXAMPLE_FILES) {
    const text = await read(posix.join(folder, file))
    if (text !== null) return text
  }
  return ''
}

function parseExample(text: string): VariableNeed[] {
  return [...linesOf(text)].flatMap(([line]) => {
    const { name, value } = parseVariable(line)
    if (!isVariableName(name)) return []
    // Some write a comment in place of a value: "KEY=# ask Ana".
    const hasOnlyComment = /^[^=]*=\s*#/.test(line)
    return { name, example: hasOnlyComment ? null : value || null }
  })
}

/** Names in the forms "$NAME", "${NAME}" and "${NAME:?…}". Variables with a default, as "${NAME:-8080}", aren't needed. */
function referencesIn(compose: string): string[] {
  const text = compose.replace(/^[ \t]*#.*$/gm, '').replaceAll('$$', '')
  return [...text.matchAll(/\$(?:([A-Za-z_]\w*)|\{([A-Za-z_]\w*)(?:\}|:?\?))/g)].map(
    ([, bare, name]) => (bare ?? name)!,
  )
}

// ── What can be worked out ───────────────────────────────────────────────────────────────────────────────────────

export interface DeriveFacts {
  hostname: string
  https: boolean
  containerPort: number | null
  model: ComposeModel | null
  /** The variables in the setup. */
  set: Readonly<Record<string, string>>
  /** Names of variables in the setup whose values were worked out here, and not typed by anybody. */
  derivedNames?: readonly string[]
  /**
   * A version has passed with the variables that are set. So a value that equals its example is a real one, as the address of
   * the product's database may be.
   */
  isProven?: boolean
  /**
   * The variables of the version that runs on the host, when another computer has deployed it. Secrets that were generated
   * there must stay, or the data can't be decrypted. When this computer has deployed it, this is left out: what the setup lacks
   * then was removed on purpose.
   */
  running?: Readonly<Record<string, string>>
}

export interface Derived {
  values: Record<string, string>
  /** Where each value comes from, as "the test address". */
  reasons: Record<string, string>
  /** Variables whose values only the user knows. */
  needs: VariableNeed[]
}

/** Works out values for the variables that are needed. Those that have a value are left alone, unless nobody has decided on it. */
export function derive(needs: readonly VariableNeed[], facts: DeriveFacts): Derived {
  const services = servicesOf(facts.model, facts.set)
  const derived: Derived = { values: {}, reasons: {}, needs: [] }
  for (const need of needs) {
    const current = Object.hasOwn(facts.set, need.name) ? facts.set[need.name] : undefined
    const isJustExample = current === need.example && !facts.isProven
    // Values that were worked out from the address or the port are worked out again, since those may have changed.
    const followsRule =
      facts.derivedNames?.includes(need.name) && RULES.some(({ names }) => names.test(need.name))
    if (current !== undefined && !isJustExample && !followsRule) continue

    const example = need.example && !PLACEHOLDER.test(need.example) ? need.example : null
    const [value, reason] = valueFor({ ...facts, ...need, example, services }) ?? []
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

/** Examples that stand for a value that only the user has, as "changeme" or "<your key>". */
const PLACEHOLDER =
  /^(?:change[-_ ]?me|todo|tbd|x{3,}.*|\.{3}|…|null|undefined|<.*>|\[[^"']*[a-z][^"']*\]|your[-_ ].*|.*[-_ ]here|replace[-_ ]?me.*|(?:sk|pk|rk)_(?:test|live)_.*)$/i

interface RuleInput extends DeriveFacts {
  name: string
  example: string | null
  services: readonly ServiceSummary[]
}

/** Variables with such a name get this value. The reason tells the user where it comes from. */
interface Rule {
  names: RegExp
  reason: string
  value: (input: RuleInput) => string | number | null
}

const ADDRESS = 'the test address'
/** The reason of values that are taken over from a version that another computer has deployed. */
export const FROM_RUNNING = 'the version that runs now'
const GENERATED = 'generated (random, kept encrypted)'
const originOf = ({ https, hostname }: RuleInput) => hostname && siteOrigin(hostname, { https })
/** Whether the variable tells the product at which address to listen, and not where it is reached. */
const listensEverywhere = ({ example }: RuleInput) => example === '0.0.0.0' || example === '::'

/** When several fit, the first one counts. */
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
    value: input => {
      const { name, hostname } = input
      if (listensEverywhere(input) || !hostname) return null
      return name.includes('ALLOWED_HOSTS') ? `${hostname},localhost` : hostname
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

function valueFor(input: RuleInput): [value: string, reason: string] | null {
  const { name, example, services, running } = input
  for (const { names, reason, value } of RULES) {
    const ruleValue = names.test(name) && value(input)
    if (ruleValue) return [String(ruleValue), reason]
  }
  // Another computer has deployed the product: its values go on, whether they were generated or typed there.
  if (running?.[name]) return [running[name], FROM_RUNNING]
  if (isAppSecret(name)) return [randomSecret(name, example), GENERATED]
  // Public variables are used in the visitor's browser, which can't reach the compose file's services.
  const serviceValue = isPublic(name)
    ? null
    : ((example && rewriteLocal(example, services)) ?? builtUrl(name, services))
  if (serviceValue) return [serviceValue.value, `the compose service ${serviceValue.service}`]
  if (!example || isCredential(name) || isProviders(name)) return null
  const leadsToLocalhost = /:\/\/(?:[^/?#]*@)?(?:localhost|127\.0\.0\.1)/.test(example)
  return leadsToLocalhost ? null : [example, '.env.example']
}

function randomSecret(name: string, example: string | null): string {
  const bytes = randomBytes(32)
  const isBase64 = name === 'APP_KEY' || example?.startsWith('base64:')
  return isBase64 ? `base64:${bytes.toString('base64')}` : bytes.toString('hex')
}

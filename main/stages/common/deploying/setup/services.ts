// Finds the services that stand beside the application in its compose file, as a database, and works out the variables
// by which the application reaches them: there, their names take the place of "localhost".

import { servicePorts } from '../../../../agents'
import type { ComposeModel, ServiceDefinition } from '../../../../deploy/compose/model'
import { isObject } from '../../text'
import { isPublic } from './names'

/** Variables with their values. */
type Values = Readonly<Record<string, string>>

export interface ServiceSummary {
  name: string
  /** In lower case. Empty: the service is built from the repository. */
  image: string
  ports: number[]
  env: Values
}

/** A variable's value, and the service that it leads to. */
interface ServiceValue {
  value: string
  service: string
}

interface Kind {
  /** The schemes of addresses that lead to such a service. */
  schemes: RegExp
  /** The names of its images. */
  image: RegExp
  /** Its usual port. */
  port: number
}

/** Matches nothing: addresses of these services begin with "http". */
const NO_SCHEME = /^(?!)/

const KINDS = {
  mysql: { schemes: /^(?:mysql|mariadb)/, image: /(?:^|\/)(?:mysql|mariadb|percona)(?:[:@]|$)/, port: 3306 },
  postgres: { schemes: /^postgres/, image: /(?:^|\/)(?:postgres|postgis|timescale)/, port: 5432 },
  redis: { schemes: /^rediss?$/, image: /(?:^|\/)(?:redis|valkey|keydb|dragonfly)/, port: 6379 },
  smtp: { schemes: /^smtps?$/, image: /mailpit|mailhog|maildev|smtp4dev|smtp/, port: 1025 },
  mongo: { schemes: /^mongodb/, image: /(?:^|\/)mongo/, port: 27_017 },
  amqp: { schemes: /^amqps?$/, image: /rabbitmq/, port: 5672 },
  search: { schemes: NO_SCHEME, image: /elasticsearch|opensearch|meilisearch|typesense/, port: 9200 },
  minio: { schemes: NO_SCHEME, image: /minio/, port: 9000 },
} satisfies Record<string, Kind>

/** Images of tools that only look into a store, but are called after it, as "redis-commander". */
const COMPANION = /exporter|express|commander|insight|admin|backup|dashboard|postgrest/

/** `variables` are those of the setup, which the compose file may use. */
export function servicesOf(model: ComposeModel | null, variables: Values): ServiceSummary[] {
  return Object.entries(model?.services ?? {}).map(([name, service]) => ({
    name,
    image: (service.image ?? '').toLowerCase(),
    ports: servicePorts(service),
    env: environmentOf(service, variables),
  }))
}

function environmentOf({ environment }: ServiceDefinition, variables: Values): Values {
  const values = environmentPairs(environment).map(([name, value]) => {
    // A name without a value takes that of the variable with the same name.
    const isNameOnly = value === null || value === undefined
    return [name, isNameOnly ? (variables[name] ?? '') : withVariables(String(value), variables)]
  })
  return Object.fromEntries(values)
}

/** Compose files have them as a list of "NAME=value", or as an object. */
function environmentPairs(environment: unknown): (readonly [string, unknown])[] {
  if (!Array.isArray(environment)) return isObject(environment) ? Object.entries(environment) : []
  return environment.map(entry => {
    const [name = '', ...value] = String(entry).split('=')
    return [name, value.length ? value.join('=') : null]
  })
}

/**
 * Fills variables into a text that names them as "$NAME", "${NAME}" or "${NAME:-default}". "$$" stands for a dollar
 * sign.
 */
const withVariables = (text: string, variables: Values): string =>
  text.replace(/\$\$|\$(\w+)|\$\{(\w+)(?::?-([^}]*)|[^}]*)\}/g, (match, bareName, name, defaultValue = '') =>
    match === '$$' ? '$' : variables[bareName ?? name] || defaultValue,
  )

/** The first service of that kind. */
const serviceOf = (services: readonly ServiceSummary[], kind: keyof typeof KINDS): ServiceSummary | null =>
  services.find(({ image }) => KINDS[kind].image.test(image) && !COMPANION.test(image)) ?? null

/** Kinds of services that keep data or hand it on. A mail server isn't one. */
const STORES = ['mysql', 'postgres', 'redis', 'mongo', 'amqp'] as const satisfies (keyof typeof KINDS)[]

/** Whether the value is the address of a store: "postgres://db/shop" */
export function isStoreUrl(value: string): boolean {
  const [, scheme] = /^(?:jdbc:)?([a-z][a-z\d+.-]*):\/\//i.exec(value) ?? []
  return scheme !== undefined && STORES.some(kind => KINDS[kind].schemes.test(scheme.toLowerCase()))
}

/** Whether a variable of this name has the host of a store: "DB_HOST", "REDIS_HOST" */
export const isStoreHost = (name: string): boolean =>
  /HOST(?:NAME)?$|SERVER$/.test(name) &&
  (DATABASE_VARIABLE.test(name) ||
    SERVICE_VARIABLES.some(([names, kind]) => kind !== 'smtp' && names.test(name)))

// ── Addresses on this computer ───────────────────────────────────────────────────────────────────────────────────

const LOCAL = String.raw`localhost|127\.0\.0\.1|0\.0\.0\.0|host\.docker\.internal|\[::1\]`
const LOCAL_HOST = new RegExp(`^(?:${LOCAL})$`, 'i')
const LOCAL_URL = new RegExp(
  `^((?:jdbc:)?([a-z][a-z\\d+.-]*)://(?:[^/?#]*@)?)(?:${LOCAL})(?::(\\d+))?(?=[/?#;]|$)(.*)$`,
  'i',
)

/**
 * Turns an address that leads to this computer into one that leads to the service: "localhost:5432" becomes "db:5432".
 * Null: there is none.
 */
export function rewriteLocal(example: string, services: readonly ServiceSummary[]): ServiceValue | null {
  const [, start = '', scheme = '', port, end = ''] = LOCAL_URL.exec(example) ?? []
  if (!start) return null
  const kind = (Object.keys(KINDS) as (keyof typeof KINDS)[]).find(each =>
    KINDS[each].schemes.test(scheme.toLowerCase()),
  )
  const service =
    services.find(({ ports }) => port && ports.includes(Number(port))) ?? (kind && serviceOf(services, kind))
  if (!service) return null
  // A port that isn't the service's own is one that the host has published for it.
  const isOwnPort = service.ports.includes(Number(port))
  const innerPort = kind && !isOwnPort ? KINDS[kind].port : port
  const host = innerPort ? `${service.name}:${innerPort}` : service.name
  return { value: `${start}${host}${end}`, service: service.name }
}

/** Better values for those variables that lead to this computer, where they should lead to a service. */
export function localhostFixes(env: Values, model: ComposeModel | null): Record<string, string> {
  const services = servicesOf(model, env)
  const fixes = new Map<string, string>()
  for (const [name, value] of Object.entries(env)) {
    // These are used in the visitor's browser, which can't reach the services.
    if (isPublic(name)) continue
    const isLocalHost = LOCAL_HOST.test(value.trim())
    const better = rewriteLocal(value, services) ?? (isLocalHost ? splitSetting(name, services) : null)
    if (better && better.value !== value) fixes.set(name, better.value)
  }
  return Object.fromEntries(fixes)
}

// ── By the variable's name ───────────────────────────────────────────────────────────────────────────────────────

interface Database {
  service: string
  scheme: 'mysql' | 'postgresql'
  port: number
  user: string
  /** Null: the compose file doesn't say. */
  password: string | null
  /** The name of the database within the service. */
  name: string
}

/** The database that a variable of this name means. A name like PGHOST says which kind it has to be. */
function databaseFor(variable: string, services: readonly ServiceSummary[]): Database | null {
  const mysql = /POSTGRES|^PG/.test(variable) ? null : serviceOf(services, 'mysql')
  if (mysql) {
    const read = (part: string) => mysql.env[`MYSQL_${part}`] || mysql.env[`MARIADB_${part}`] || null
    const user = read('USER')
    return {
      service: mysql.name,
      scheme: 'mysql',
      port: KINDS.mysql.port,
      user: user ?? 'root',
      password: read(user ? 'PASSWORD' : 'ROOT_PASSWORD'),
      name: read('DATABASE') ?? '',
    }
  }
  const postgres = /MYSQL|MARIADB/.test(variable) ? null : serviceOf(services, 'postgres')
  if (!postgres) return null
  const { POSTGRES_USER, POSTGRES_PASSWORD, POSTGRES_DB } = postgres.env
  const user = POSTGRES_USER || 'postgres'
  return {
    service: postgres.name,
    scheme: 'postgresql',
    port: KINDS.postgres.port,
    user,
    password: POSTGRES_PASSWORD || null,
    name: POSTGRES_DB || user,
  }
}

/** Variables that hold one part of the database's address, and which part that is. */
const DATABASE_VARIABLE =
  /^(?:SPRING_)?(?:DATABASE|DATASOURCE|DB|MYSQL|MARIADB|POSTGRESQL|POSTGRES|PG|SQL|TYPEORM|SEQUELIZE|KNEX)_?(HOST|HOSTNAME|SERVER|PORT|USER|USERNAME|PASSWORD|PASS|NAME|DATABASE|DB|CONNECTION)$/
/** Variables of a database's own image. They don't say how to reach it. */
const IMAGE_VARIABLE =
  /^(?:MYSQL|MARIADB)_(?:PASSWORD|USER|DATABASE|ROOT_PASSWORD)$|^POSTGRES_(?:PASSWORD|USER|DB)$/

/** Variables that hold the host or the port of another service. */
const SERVICE_VARIABLES: [name: RegExp, kind: keyof typeof KINDS][] = [
  [/^(?:REDIS|CACHE|VALKEY)_(?:HOST|HOSTNAME|PORT)$/, 'redis'],
  [/^(?:SMTP|MAIL|EMAIL|MAILER)_(?:HOST|HOSTNAME|SERVER|PORT)$/, 'smtp'],
  [/^(?:MONGO|MONGODB)_(?:HOST|HOSTNAME|PORT)$/, 'mongo'],
  [/^(?:RABBITMQ|AMQP)_(?:HOST|HOSTNAME|PORT)$/, 'amqp'],
  [/^(?:ELASTICSEARCH|OPENSEARCH|SEARCH|MEILI|MEILISEARCH)_(?:HOST|PORT)$/, 'search'],
]

/**
 * The value of a variable that holds one part of an address, as DB_HOST or REDIS_PORT. Null: the name says nothing like
 * that.
 */
function splitSetting(name: string, services: readonly ServiceSummary[]): ServiceValue | null {
  const part = IMAGE_VARIABLE.test(name) ? undefined : DATABASE_VARIABLE.exec(name)?.[1]
  const database = part ? databaseFor(name, services) : null
  if (part && database) {
    const value = partOf(database, part)
    return value ? { value, service: database.service } : null
  }
  for (const [names, kind] of SERVICE_VARIABLES) {
    const service = names.test(name) && serviceOf(services, kind)
    if (service) {
      return { value: name.endsWith('PORT') ? portOf(kind, service) : service.name, service: service.name }
    }
  }
  return null
}

function partOf({ service, scheme, port, user, password, name }: Database, part: string): string | null {
  if (/^(?:HOST|HOSTNAME|SERVER)$/.test(part)) return service
  if (/^(?:USER|USERNAME)$/.test(part)) return user
  if (/^(?:PASSWORD|PASS)$/.test(part)) return password
  if (part === 'PORT') return String(port)
  if (part === 'CONNECTION') return scheme === 'mysql' ? 'mysql' : 'pgsql'
  return name
}

function portOf(kind: keyof typeof KINDS, { image }: ServiceSummary): string {
  if (kind === 'search' && image.includes('meili')) return '7700'
  if (kind === 'search' && image.includes('typesense')) return '8108'
  return String(KINDS[kind].port)
}

/** How whole addresses are written, by the name of the variable and the kind of service. */
const URL_WRITERS: [
  name: RegExp,
  kind: keyof typeof KINDS,
  write: (service: ServiceSummary, port: string) => string,
][] = [
  [
    /^(?:AMQP|RABBITMQ|BROKER|CELERY_BROKER)_URL$/,
    'amqp',
    ({ name, env }, port) => {
      const user = encodeURIComponent(env.RABBITMQ_DEFAULT_USER || 'guest')
      const password = encodeURIComponent(env.RABBITMQ_DEFAULT_PASS || 'guest')
      return `amqp://${user}:${password}@${name}:${port}`
    },
  ],
  [
    /^(?:ELASTICSEARCH|OPENSEARCH|SEARCH|MEILI|MEILISEARCH)_(?:URL|URI|HOST_URL)$/,
    'search',
    ({ name }, port) => `http://${name}:${port}`,
  ],
  [
    /^(?:S3|AWS|MINIO|STORAGE)_ENDPOINT(?:_URL)?$|^AWS_ENDPOINT_URL_S3$/,
    'minio',
    ({ name }, port) => `http://${name}:${port}`,
  ],
  [/^(?:REDIS|CACHE|QUEUE)_URL$/, 'redis', ({ name }, port) => `redis://${name}:${port}`],
  [/^(?:SMTP|MAIL|EMAIL)_URL$/, 'smtp', ({ name }, port) => `smtp://${name}:${port}`],
  [/^(?:MONGO|MONGODB)_(?:URI|URL)$/, 'mongo', ({ name }, port) => `mongodb://${name}:${port}`],
]

/**
 * The value that a variable of this name needs so that it leads to a service of the compose file. Null: there is no
 * such service.
 */
export function builtUrl(name: string, services: readonly ServiceSummary[]): ServiceValue | null {
  const addressPart = splitSetting(name, services)
  if (addressPart) return addressPart

  const database = databaseFor(name, services)
  if (database && /^(?:SPRING_DATASOURCE_URL|JDBC_URL|JDBC_DATABASE_URL)$/.test(name)) {
    const { scheme, service, port } = database
    return { value: `jdbc:${scheme}://${service}:${port}/${encodeURIComponent(database.name)}`, service }
  }
  if (database && /(?:DATABASE|DB|MYSQL|POSTGRES|PG)_URL/.test(name)) {
    const { scheme, service, port, user, password } = database
    // MySQL lets nobody in without a password. Postgres may trust the containers beside it.
    if (password === null && scheme === 'mysql') return null
    const login = [user, password ?? ''].map(encodeURIComponent).join(':')
    return { value: `${scheme}://${login}@${service}:${port}/${encodeURIComponent(database.name)}`, service }
  }
  for (const [names, kind, write] of URL_WRITERS) {
    const service = names.test(name) && serviceOf(services, kind)
    if (service) return { value: write(service, portOf(kind, service)), service: service.name }
  }
  return null
}

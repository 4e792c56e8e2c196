// The services beside the application in its compose file, and how it reaches them: by their names instead of "localhost".

import { servicePorts } from '../../../../agents'
import type { ComposeModel, ServiceDefinition } from '../../../../deploy/compose/model'
import { isObject } from '../../text'
import { isPublic } from './names'

type Values = Readonly<Record<string, string>>

export interface ServiceSummary {
  name: string
  image: string
  ports: number[]
  env: Values
}

/** A value, and the service that it leads to. */
interface Found {
  value: string
  service: string
}

interface Kind {
  schemes: RegExp
  image: RegExp
  port: number
}

const KINDS = {
  mysql: { schemes: /^(?:mysql|mariadb)/, image: /(?:^|\/)(?:mysql|mariadb|percona)(?:[:@]|$)/, port: 3306 },
  postgres: { schemes: /^postgres/, image: /(?:^|\/)(?:postgres|postgis|timescale)/, port: 5432 },
  redis: { schemes: /^rediss?$/, image: /(?:^|\/)(?:redis|valkey|keydb|dragonfly)/, port: 6379 },
  smtp: { schemes: /^smtps?$/, image: /mailpit|mailhog|maildev|smtp4dev|smtp/, port: 1025 },
  mongo: { schemes: /^mongodb/, image: /(?:^|\/)mongo/, port: 27_017 },
  amqp: { schemes: /^amqps?$/, image: /rabbitmq/, port: 5672 },
  search: { schemes: /^(?!)/, image: /elasticsearch|opensearch|meilisearch|typesense/, port: 9200 },
  minio: { schemes: /^(?!)/, image: /minio/, port: 9000 },
} satisfies Record<string, Kind>

/** Such images are called after the store that they only look into. */
const COMPANION = /exporter|express|commander|insight|admin|backup|dashboard|postgrest/

export function servicesOf(model: ComposeModel | null, set: Values): ServiceSummary[] {
  return Object.entries(model?.services ?? {}).map(([name, service]) => ({
    name,
    image: (service.image ?? '').toLowerCase(),
    ports: servicePorts(service),
    env: environmentOf(service, set),
  }))
}

function environmentOf({ environment }: ServiceDefinition, set: Values): Values {
  const pairs = Array.isArray(environment)
    ? environment.map(entry => {
        const [name = '', ...value] = String(entry).split('=')
        return [name, value.length ? value.join('=') : null] as const
      })
    : isObject(environment)
      ? Object.entries(environment)
      : []
  return Object.fromEntries(
    pairs.map(([name, value]) => [name, value == null ? (set[name] ?? '') : filledIn(String(value), set)]),
  )
}

/** "$NAME", "${NAME}" and "${NAME:-default}"; "$$" is a dollar sign. */
const filledIn = (text: string, set: Values): string =>
  text.replace(/\$\$|\$(\w+)|\$\{(\w+)(?::?-([^}]*)|[^}]*)\}/g, (found, bare, name, otherwise = '') =>
    found === '$$' ? '$' : set[bare ?? name] || otherwise,
  )

const serviceOf = (services: readonly ServiceSummary[], kind: keyof typeof KINDS): ServiceSummary | null =>
  services.find(({ image }) => KINDS[kind].image.test(image) && !COMPANION.test(image)) ?? null

/** Where a product keeps its data, or hands it on: a mail server is none. */
const STORES = ['mysql', 'postgres', 'redis', 'mongo', 'amqp'] as const satisfies (keyof typeof KINDS)[]

export function isStoreUrl(value: string): boolean {
  const [, scheme] = /^(?:jdbc:)?([a-z][a-z\d+.-]*):\/\//i.exec(value) ?? []
  return scheme !== undefined && STORES.some(kind => KINDS[kind].schemes.test(scheme.toLowerCase()))
}

/** "DB_HOST", "REDIS_HOST" */
export const isStoreHost = (name: string): boolean =>
  /HOST(?:NAME)?$|SERVER$/.test(name) &&
  (OF_DATABASE.test(name) || OF_SERVICES.some(([names, kind]) => kind !== 'smtp' && names.test(name)))

// ── Addresses on this computer ───────────────────────────────────────────────────────────────────────────────────

const LOCAL = String.raw`localhost|127\.0\.0\.1|0\.0\.0\.0|host\.docker\.internal|\[::1\]`
const LOCAL_HOST = new RegExp(`^(?:${LOCAL})$`, 'i')
const LOCAL_URL = new RegExp(
  `^((?:jdbc:)?([a-z][a-z\\d+.-]*)://(?:[^/?#]*@)?)(?:${LOCAL})(?::(\\d+))?(?=[/?#;]|$)(.*)$`,
  'i',
)

/** An address of this computer, as a container of the same stack reaches it. */
export function rewriteLocal(example: string, services: readonly ServiceSummary[]): Found | null {
  const [, start = '', scheme = '', port, rest = ''] = LOCAL_URL.exec(example) ?? []
  if (!start) return null
  const kind = (Object.keys(KINDS) as (keyof typeof KINDS)[]).find(each =>
    KINDS[each].schemes.test(scheme.toLowerCase()),
  )
  const service =
    services.find(({ ports }) => port && ports.includes(Number(port))) ?? (kind && serviceOf(services, kind))
  if (!service) return null
  const isItsPort = service.ports.includes(Number(port))
  const to = kind && !isItsPort ? KINDS[kind].port : port
  return { value: `${start}${service.name}${to ? `:${to}` : ''}${rest}`, service: service.name }
}

/** For variables that are set: those that lead to this computer, with what leads to the service instead. */
export function localhostFixes(env: Values, model: ComposeModel | null): Record<string, string> {
  const services = servicesOf(model, env)
  const fixed = Object.entries(env).flatMap(([name, value]) => {
    // A visitor's browser knows no service.
    if (isPublic(name)) return []
    const found =
      rewriteLocal(value, services) ?? (LOCAL_HOST.test(value.trim()) ? splitSetting(name, services) : null)
    return found && found.value !== value ? [[name, found.value]] : []
  })
  return Object.fromEntries(fixed)
}

// ── By the variable's name ───────────────────────────────────────────────────────────────────────────────────────

interface Database {
  service: string
  scheme: 'mysql' | 'postgresql'
  port: number
  user: string
  /** Null: the compose file doesn't tell. */
  password: string | null
  name: string
}

/** For a variable of that name, which may say which kind it wants. */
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

const OF_DATABASE =
  /^(?:SPRING_)?(?:DATABASE|DATASOURCE|DB|MYSQL|MARIADB|POSTGRESQL|POSTGRES|PG|SQL|TYPEORM|SEQUELIZE|KNEX)_?(HOST|HOSTNAME|SERVER|PORT|USER|USERNAME|PASSWORD|PASS|NAME|DATABASE|DB|CONNECTION)$/
/** The database's own container is set up with them. */
const OF_ITS_IMAGE =
  /^(?:MYSQL|MARIADB)_(?:PASSWORD|USER|DATABASE|ROOT_PASSWORD)$|^POSTGRES_(?:PASSWORD|USER|DB)$/

const OF_SERVICES: [name: RegExp, kind: keyof typeof KINDS][] = [
  [/^(?:REDIS|CACHE|VALKEY)_(?:HOST|HOSTNAME|PORT)$/, 'redis'],
  [/^(?:SMTP|MAIL|EMAIL|MAILER)_(?:HOST|HOSTNAME|SERVER|PORT)$/, 'smtp'],
  [/^(?:MONGO|MONGODB)_(?:HOST|HOSTNAME|PORT)$/, 'mongo'],
  [/^(?:RABBITMQ|AMQP)_(?:HOST|HOSTNAME|PORT)$/, 'amqp'],
  [/^(?:ELASTICSEARCH|OPENSEARCH|SEARCH|MEILI|MEILISEARCH)_(?:HOST|PORT)$/, 'search'],
]

/** For names like DB_HOST and REDIS_PORT. */
function splitSetting(name: string, services: readonly ServiceSummary[]): Found | null {
  const part = OF_ITS_IMAGE.test(name) ? undefined : OF_DATABASE.exec(name)?.[1]
  const database = part ? databaseFor(name, services) : null
  if (part && database) {
    const value = partOf(database, part)
    return value ? { value, service: database.service } : null
  }
  for (const [names, kind] of OF_SERVICES) {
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

const BUILT: [
  name: RegExp,
  kind: keyof typeof KINDS,
  write: (service: ServiceSummary, port: string) => string,
][] = [
  [
    /^(?:AMQP|RABBITMQ|BROKER|CELERY_BROKER)_URL$/,
    'amqp',
    ({ name, env }, port) => {
      const [user, password] = [env.RABBITMQ_DEFAULT_USER, env.RABBITMQ_DEFAULT_PASS].map(value =>
        encodeURIComponent(value || 'guest'),
      )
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

/** What the compose file tells about a variable of this name. */
export function builtUrl(name: string, services: readonly ServiceSummary[]): Found | null {
  const split = splitSetting(name, services)
  if (split) return split
  const database = databaseFor(name, services)
  if (database && /^(?:SPRING_DATASOURCE_URL|JDBC_URL|JDBC_DATABASE_URL)$/.test(name)) {
    const { scheme, service, port } = database
    return { value: `jdbc:${scheme}://${service}:${port}/${encodeURIComponent(database.name)}`, service }
  }
  if (database && /(?:DATABASE|DB|MYSQL|POSTGRES|PG)_URL/.test(name)) {
    const { scheme, service, port, user, password } = database
    // Without it nobody gets in; Postgres may trust its neighbours.
    if (password === null && scheme === 'mysql') return null
    const login = [user, password ?? ''].map(encodeURIComponent).join(':')
    return { value: `${scheme}://${login}@${service}:${port}/${encodeURIComponent(database.name)}`, service }
  }
  for (const [names, kind, write] of BUILT) {
    const service = names.test(name) && serviceOf(services, kind)
    if (service) return { value: write(service, portOf(kind, service)), service: service.name }
  }
  return null
}

// The services of a compose file, for those who write the code that it runs.

import { parseDocument } from 'yaml'
import type { ComposeService } from '../../../common/deployments'
import { isObject } from '../../../common/texts'

const MOST_SERVICES = 30

interface Definition {
  image?: unknown
  build?: unknown
  ports?: unknown
  expose?: unknown
}

/** "${REGISTRY:-docker.io}/web" without its variable set. */
const DEFAULTS = /\$\{\w+:?-([^{}]*)\}/g

/** "build: !reset null" */
const TAKEN_OUT = /!reset\b.*/g

/** As the file says it, without Compose: it may be half written, and Docker may be missing. */
export function composeServices(text: string): ComposeService[] {
  const services = Object.entries<Definition | null>(
    servicesIn(text.replace(DEFAULTS, '$1').replace(TAKEN_OUT, '')),
  )
  return services.slice(0, MOST_SERVICES).map(([name, service]) => ({
    name,
    image: typeof service?.image === 'string' ? service.image : null,
    build: Boolean(service?.build),
    ports: servicePorts({ ports: listOf(service?.ports), expose: listOf(service?.expose) }),
  }))
}

function servicesIn(text: string): Record<string, Definition | null> {
  try {
    const { services } =
      parseDocument(text, { logLevel: 'silent', merge: true, uniqueKeys: false }).toJS() ?? {}
    return isObject(services) ? (services as Record<string, Definition | null>) : {}
  } catch {
    return {}
  }
}

const listOf = (value: unknown) => (Array.isArray(value) ? value.filter(entry => entry !== null) : [])

type PublishedPort = string | number | { target?: number | string }

/** Inside the container: "${PORT:-8080}:3000" has 3000. */
export const servicePorts = ({
  ports = [],
  expose = [],
}: {
  ports?: PublishedPort[]
  expose?: (string | number)[]
}): number[] => {
  const targets = ports.map(port =>
    typeof port === 'object' ? port.target : /(?:^|:)(\d+)(?:-\d+)?(?:\/\w+)?$/.exec(String(port))?.[1],
  )
  const all = [...targets, ...expose.map(port => /^\d+/.exec(String(port))?.[0])].map(Number)
  return [...new Set(all)].filter(port => port >= 1 && port <= 65_535)
}

const DATA_STORE =
  /(?:^|\/)(?:postgres|postgis|mysql|mariadb|mongo|redis|valkey|rabbitmq|elasticsearch|opensearch|memcached|minio|kafka|zookeeper|mailhog|mailpit)(?:[:@]|$)/

/** The one that people would open in their browser. */
export function suggestedService(services: readonly ComposeService[]): ComposeService | null {
  const isStore = ({ image }: ComposeService) => DATA_STORE.test(image?.toLowerCase() ?? '')
  return (
    services.find(({ build, ports }) => build && ports.length) ??
    services.find(service => service.build && !isStore(service)) ??
    services.find(service => service.ports.length && !isStore(service)) ??
    services[0] ??
    null
  )
}

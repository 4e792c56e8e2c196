// Reads which services a compose file has. Agents are told, because the code that they write runs as one of them.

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

/** "${REGISTRY:-docker.io}/web" reads as "docker.io/web". */
const VARIABLE_WITH_DEFAULT = /\$\{\w+:?-([^{}]*)\}/g

/** With "build: !reset null" a compose file takes out what another one has set. */
const RESET_VALUE = /!reset\b.*/g

/** Reads the text itself rather than asking Docker Compose: the file may be half written, and Docker may be missing. */
export function composeServices(text: string): ComposeService[] {
  const services = Object.entries<Definition | null>(
    servicesIn(text.replace(VARIABLE_WITH_DEFAULT, '$1').replace(RESET_VALUE, '')),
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

/** "127.0.0.1:8080:3000/tcp" publishes port 3000 of the container. */
const CONTAINER_PORT = /(?:^|:)(\d+)(?:-\d+)?(?:\/\w+)?$/

/** The ports on which a service listens inside its container. */
export const servicePorts = ({
  ports = [],
  expose = [],
}: {
  ports?: PublishedPort[]
  expose?: (string | number)[]
}): number[] => {
  const targets = ports.map(port =>
    typeof port === 'object' ? port.target : CONTAINER_PORT.exec(String(port))?.[1],
  )
  const exposed = expose.map(port => /^\d+/.exec(String(port))?.[0])
  const allPorts = [...targets, ...exposed].map(Number)
  return [...new Set(allPorts)].filter(port => port >= 1 && port <= 65_535)
}

const DATA_STORE =
  /(?:^|\/)(?:postgres|postgis|mysql|mariadb|mongo|redis|valkey|rabbitmq|elasticsearch|opensearch|memcached|minio|kafka|zookeeper|mailhog|mailpit)(?:[:@]|$)/

/** The service that people would probably open in their browser: one that is built here, rather than a database. */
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

// The services of a compose file, read line by line: such files hold variables and tags that a YAML reader stumbles over.

export interface ComposeService {
  name: string
  image: string | null
  /** Its image is built from the repository. */
  build: boolean
  /** Inside the container. */
  ports: number[]
}

const MOST_SERVICES = 30

export function composeServices(text: string): ComposeService[] {
  const services: ComposeService[] = []
  let inServices = false
  let serviceIndent: number | null = null
  let keyIndent: number | null = null
  let inPorts = false
  for (const line of text.split('\n')) {
    const content = line.trim()
    if (!content || content.startsWith('#')) continue
    const indent = line.length - line.trimStart().length
    if (indent === 0) {
      inServices = /^services:\s*$/.test(line)
      continue
    }
    if (!inServices) continue
    serviceIndent ??= indent
    if (indent <= serviceIndent) {
      const name = indent === serviceIndent && /^([\w.-]+):$/.exec(content)?.[1]
      if (name) services.push({ name, image: null, build: false, ports: [] })
      keyIndent = null
      inPorts = false
      continue
    }
    const service = services.at(-1)
    if (!service) continue
    keyIndent ??= indent
    const isItem = content.startsWith('-')
    if (indent <= keyIndent && !isItem) inPorts = readKey(service, content)
    else if (inPorts) addPort(service, content)
  }
  return services.slice(0, MOST_SERVICES)
}

/** Whether a list of ports follows. */
function readKey(service: ComposeService, content: string): boolean {
  const [, key, value = ''] = /^([\w-]+):\s*(.*)$/.exec(content) ?? []
  if (key === 'build') service.build = true
  if (key === 'image' && value) service.image = value.replace(/^["']/, '').replace(/["']$/, '')
  if (key !== 'ports' && key !== 'expose') return false
  // ["80:8080", 9090]
  for (const port of /^\[(.*)\]/.exec(value)?.[1]?.split(',') ?? []) addPort(service, `- ${port.trim()}`)
  return !value
}

function addPort(service: ComposeService, line: string): void {
  const [, value = ''] = /^(?:-\s*)?target:\s*(.+)$/.exec(line) ?? /^-\s*(?!\s|\w+:\s)(.+)$/.exec(line) ?? []
  const port = Number(
    value
      .replace(/^["']/, '')
      .replace(/["']$/, '')
      .replace(/\/(?:tcp|udp)$/, '')
      .split(':')
      .at(-1),
  )
  if (Number.isInteger(port) && port >= 1 && port <= 65535 && !service.ports.includes(port))
    service.ports.push(port)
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

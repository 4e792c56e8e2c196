// On which ports a container's programs listen, by what its kernel tells of its sockets.

export interface ListeningPort {
  port: number
  /** Nothing outside of the container gets there. */
  loopback: boolean
}

const LISTENING = '0A'
const LOOPBACK = ['0100007F', '00000000000000000000000001000000']

/** `text` is that of /proc/net/tcp and /proc/net/tcp6. */
export function listeningPorts(text: string): ListeningPort[] {
  const ports = new Map<number, boolean>()
  for (const line of text.split('\n')) {
    const [, local = '', , state] = line.trim().split(/\s+/)
    const [address = '', hex = ''] = local.split(':')
    const port = Number.parseInt(hex, 16)
    if (state !== LISTENING || !address || !(port >= 1)) continue
    const loopback = LOOPBACK.includes(address.toUpperCase())
    ports.set(port, loopback && (ports.get(port) ?? true))
  }
  return [...ports].map(([port, loopback]) => ({ port, loopback })).sort((a, b) => a.port - b.port)
}

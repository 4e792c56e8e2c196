// On which ports a container's programs listen, by what its kernel tells of its sockets.

export interface ListeningPort {
  port: number
  /** The program listens on 127.0.0.1 alone: nothing outside of the container gets there. */
  loopback: boolean
}

/** The kernel's number for the state of a socket that waits for connections. */
const LISTENING = '0A'
/** 127.0.0.1 and ::1, as the kernel writes them. */
const LOOPBACK = ['0100007F', '00000000000000000000000001000000']

/** `text` is that of /proc/net/tcp and /proc/net/tcp6. */
export function listeningPorts(text: string): ListeningPort[] {
  /** Whether each port is on loopback alone: a program may listen at several addresses. */
  const ports = new Map<number, boolean>()
  for (const line of text.split('\n')) {
    const [, local = '', , state] = line.trim().split(/\s+/)
    const [address = '', hex = ''] = local.split(':')
    const port = Number.parseInt(hex, 16)
    if (state !== LISTENING || !address || !(port >= 1)) continue
    const isLoopback = LOOPBACK.includes(address.toUpperCase())
    ports.set(port, isLoopback && (ports.get(port) ?? true))
  }
  return [...ports].map(([port, loopback]) => ({ port, loopback })).sort((a, b) => a.port - b.port)
}

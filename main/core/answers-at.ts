import { connect, type NetConnectOpts } from 'node:net'

const PATIENCE_MS = 1500

/** Whether a program takes connections at this port or socket. */
export const answersAt = (address: NetConnectOpts): Promise<boolean> =>
  new Promise(resolve => {
    const socket = connect(address)
    const finish = (hasAnswered: boolean) => {
      socket.destroy()
      resolve(hasAnswered)
    }
    socket.setTimeout(PATIENCE_MS, () => finish(false))
    socket.once('connect', () => finish(true))
    socket.once('error', () => finish(false))
  })

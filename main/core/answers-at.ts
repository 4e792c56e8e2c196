import { connect, type NetConnectOpts } from 'node:net'

const PATIENCE_MS = 1500

/** Whether somebody takes a connection there. */
export const answersAt = (place: NetConnectOpts): Promise<boolean> =>
  new Promise(resolve => {
    const socket = connect(place)
    const end = (answer: boolean) => {
      socket.destroy()
      resolve(answer)
    }
    socket.setTimeout(PATIENCE_MS, () => end(false))
    socket.once('connect', () => end(true))
    socket.once('error', () => end(false))
  })

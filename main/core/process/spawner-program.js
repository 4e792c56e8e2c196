// Runs in a small process of its own and starts programs there for the application, which tells it about each by a number.
// This file is handed to Node.js as text, so it needs no place on disk and imports nothing of ours.

const { spawn } = require('node:child_process')

/** In characters: with more output that the application hasn't read yet, no more is taken from the programs. */
const UNREAD_LIMIT = 2 ** 22

const applicationPid = process.ppid
const childrenById = new Map()
const pausedStreams = new Set()
let unreadLength = 0
let eventsToSend = []

/** Events of the same moment are sent together: most programs print, end and close their output in one. */
function tell(id, event, ...values) {
  eventsToSend.push([id, event, ...values])
  if (eventsToSend.length > 1) return
  setImmediate(() => {
    const length = eventsToSend.reduce((sum, [, , text]) => sum + (text?.length ?? 0), 0)
    unreadLength += length
    process.send(eventsToSend, undefined, undefined, () => {
      unreadLength -= length
      if (unreadLength > UNREAD_LIMIT) return
      for (const stream of pausedStreams) stream.resume()
      pausedStreams.clear()
    })
    eventsToSend = []
  })
}

/** What the application can ask for. */
const requests = {
  start(id, file, args, options, input) {
    // The application has died since it asked, and the next one may be at the same work by now.
    if (process.ppid !== applicationPid) return
    const tellError = ({ message, code, syscall }) => tell(id, 'error', message, { code, syscall })
    let child
    try {
      child = spawn(file, args, options)
    } catch (error) {
      tellError(error)
      tell(id, 'close', null, null)
      return
    }
    childrenById.set(id, child)
    if (child.pid) tell(id, 'spawn', child.pid)
    for (const name of ['stdout', 'stderr']) {
      const stream = child[name]
      stream?.setEncoding('utf8').on('data', text => {
        tell(id, name, text)
        if (unreadLength <= UNREAD_LIMIT) return
        stream.pause()
        pausedStreams.add(stream)
      })
    }
    child.on('error', tellError)
    child.on('exit', (code, signal) => tell(id, 'exit', code, signal))
    child.on('close', (code, signal) => {
      childrenById.delete(id)
      tell(id, 'close', code, signal)
    })
    // A program may end without reading what it is given.
    child.stdin?.on('error', () => {}).end(input)
  },
  kill(id, signal) {
    childrenById.get(id)?.kill(signal)
  },
  /** Nobody reads the child's output any more. It is closed, so that whoever still writes notices. */
  letGo(id) {
    const child = childrenById.get(id)
    for (const stream of [child?.stdin, child?.stdout, child?.stderr]) stream?.destroy()
  },
}

process.on('message', ([request, ...values]) => requests[request](...values))
process.title = 'plovin: starts programs'
// The application has gone. What it has started goes on as if it had started that itself, and finds its output closed.
process.on('disconnect', () => process.exit())
tell(0, 'ready')

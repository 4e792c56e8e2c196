// Runs in a small process of its own and starts programs there for the application, which tells it about each by a number.
// This file is handed to Node.js as text, so it needs no place on disk and imports nothing of ours.

const { spawn } = require('node:child_process')

/** So much may wait for the application to read it. */
const UNREAD_LIMIT = 2 ** 22

const application = process.ppid
const running = new Map()
const paused = new Set()
let unread = 0
let told = []

/** What happens at once is told at once: most programs print, end and close their output in one moment. */
function tell(id, event, ...values) {
  told.push([id, event, ...values])
  if (told.length > 1) return
  setImmediate(() => {
    const length = told.reduce((sum, [, , text]) => sum + (text?.length ?? 0), 0)
    unread += length
    process.send(told, undefined, undefined, () => {
      unread -= length
      if (unread > UNREAD_LIMIT) return
      for (const stream of paused) stream.resume()
      paused.clear()
    })
    told = []
  })
}

const steps = {
  start(id, file, args, options, input) {
    // Asked for by an application that has died since: the next one may be at the same work by now.
    if (process.ppid !== application) return
    const failed = ({ message, code, syscall }) => tell(id, 'error', message, { code, syscall })
    let child
    try {
      child = spawn(file, args, options)
    } catch (error) {
      failed(error)
      tell(id, 'close', null, null)
      return
    }
    running.set(id, child)
    if (child.pid) tell(id, 'spawn', child.pid)
    for (const name of ['stdout', 'stderr']) {
      const stream = child[name]
      stream?.setEncoding('utf8').on('data', text => {
        tell(id, name, text)
        if (unread <= UNREAD_LIMIT) return
        stream.pause()
        paused.add(stream)
      })
    }
    child.on('error', failed)
    child.on('exit', (code, signal) => tell(id, 'exit', code, signal))
    child.on('close', (code, signal) => {
      running.delete(id)
      tell(id, 'close', code, signal)
    })
    // A program may end without reading what it is given.
    child.stdin?.on('error', () => {}).end(input)
  },
  kill(id, signal) {
    running.get(id)?.kill(signal)
  },
  /** Nobody reads it any more, and whoever still writes is to notice. */
  letGo(id) {
    const child = running.get(id)
    for (const stream of [child?.stdin, child?.stdout, child?.stderr]) stream?.destroy()
  },
}

process.on('message', ([step, ...values]) => steps[step](...values))
process.title = 'plovin: starts programs'
// The application has gone. What it has started goes on as if it had started that itself, and finds its output closed.
process.on('disconnect', () => process.exit())
tell(0, 'ready')

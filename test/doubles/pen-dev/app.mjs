// The application: it keeps its documents in memory until somebody closes it, and writes one only when told to. Started
// again, it opens the document in the window that is there.

import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { dirname, join, resolve } from 'node:path'
import { ask } from './ask.mjs'
import { draw } from './draw.mjs'
import { runScript } from './scripts.mjs'

const [self, given] = process.argv.slice(2)
const folder = dirname(self)
const first = given && resolve(given)

/** By path, the one on show last. */
const documents = new Map()
/** When the last session has closed. */
let closedAt = 0

const state = () => {
  const file = join(folder, 'state.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
}

function open(path) {
  const document = documents.get(path) ?? JSON.parse(readFileSync(path, 'utf8'))
  documents.delete(path)
  documents.set(path, document)
}

const shown = () => {
  const [path, document] = [...documents].at(-1) ?? []
  if (!path) throw new Error('A file needs to be open in the editor to perform this action.')
  return { path, document }
}

const mayAsk = () => {
  if (Date.now() < closedAt + (state().refuseMs ?? 0)) throw new Error('failed to connect to running app')
}

const ANSWERS = {
  open: ({ path }) => open(resolve(path)),
  shown,
  save({ path: other }) {
    const { path, document } = shown()
    const place = other ? resolve(other) : path
    writeFileSync(place, `${JSON.stringify(document, null, 2)}\n`)
    documents.delete(path)
    documents.set(place, document)
  },
  close: () => void documents.delete(shown().path),
  /** By hand, or for a session. */
  async run({ input, session }) {
    if (session) mayAsk()
    const { document } = shown()
    const { text, exports, shots } = runScript(document, input)
    for (const { node, format, place, scale } of exports) {
      if (format === 'png') writeFileSync(join(place, `${node.id}.png`), await draw(node, document, scale))
      else writeFileSync(place, `<div style="width:${node.width}px;height:${node.height}px"></div>\n`)
    }
    const pictures = await Promise.all(shots.map(node => draw(node, document)))
    return { text, pictures: pictures.map(picture => picture.toString('base64')) }
  },
  path() {
    mayAsk()
    return shown().path
  },
}

const server = createServer(async (request, response) => {
  let text = ''
  for await (const piece of request.setEncoding('utf8')) text += piece
  const what = request.url.slice(1)
  if (what === 'session') {
    response.flushHeaders()
    response.once('close', () => {
      closedAt = Date.now()
    })
    return
  }
  try {
    const answer = await ANSWERS[what](JSON.parse(text))
    response.end(JSON.stringify(answer ?? null))
  } catch ({ message }) {
    response.writeHead(400).end(JSON.stringify({ message }))
  }
})

const there = await ask(folder, 'open', { path: first ?? '' }).then(
  () => true,
  ({ code }) => code !== 'ENOENT' && code !== 'ECONNREFUSED',
)
if (there) process.exit()

const socket = join(folder, 'app.sock')
rmSync(socket, { force: true })
writeFileSync(join(folder, 'pid'), String(process.pid))
try {
  if (first) open(first)
} catch {
  // The application shows its dashboard then.
}
server.listen(socket)
// A test that was stopped doesn't close it.
setInterval(() => existsSync(self) || process.exit(), 1000)

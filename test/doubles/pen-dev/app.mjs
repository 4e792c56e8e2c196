// The running application of the Pen.dev double: `node app.mjs <its program> [document]`. Like the real one, it keeps
// its documents in memory until somebody closes them, and writes one into its file only when told to. Started a second
// time, it opens the document in the application that runs already, and ends. It has no window: tests do what a person
// would do there, through a socket (`ask.mjs`), and so does the MCP server (`server.mjs`).

import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { dirname, join, resolve } from 'node:path'
import { ask } from './ask.mjs'
import { draw } from './draw.mjs'
import { runScript } from './scripts.mjs'

const [ownPath, documentArgument] = process.argv.slice(2)
const folder = dirname(ownPath)
const firstPath = documentArgument && resolve(documentArgument)

// ── Its documents ────────────────────────────────────────────────────────────────────────────────────────────────────

/** The open ones, by the paths of their files. The last one is on show. */
const documents = new Map()

function open(path) {
  const document = documents.get(path) ?? JSON.parse(readFileSync(path, 'utf8'))
  // It moves to the end.
  documents.delete(path)
  documents.set(path, document)
}

/** What is on show: the document, and the path of its file. */
function shown() {
  const [path, document] = [...documents].at(-1) ?? []
  if (!path) throw new Error('A file needs to be open in the editor to perform this action.')
  return { path, document }
}

/** With a path, the document has that one from now on. */
function save({ path: newPath }) {
  const { path: oldPath, document } = shown()
  const path = newPath ? resolve(newPath) : oldPath
  writeFileSync(path, `${JSON.stringify(document, null, 2)}\n`)
  documents.delete(oldPath)
  documents.set(path, document)
}

// ── Sessions: the connections of MCP servers ─────────────────────────────────────────────────────────────────────────

/** When the last session has closed, in milliseconds. */
let sessionClosedAt = 0

/** The application refuses all sessions for a while after one has closed, if the test wants it. */
function checkSession() {
  const stateFile = join(folder, 'state.json')
  const { refuseMs = 0 } = existsSync(stateFile) ? JSON.parse(readFileSync(stateFile, 'utf8')) : {}
  if (Date.now() < sessionClosedAt + refuseMs) throw new Error('failed to connect to running app')
}

/** A session is a request that stays open. */
function keepSession(response) {
  response.flushHeaders()
  response.once('close', () => {
    sessionClosedAt = Date.now()
  })
}

// ── What it can be asked for ─────────────────────────────────────────────────────────────────────────────────────────

/** `session` is true for a script of an agent's, and not set for what a person changes by hand. */
async function run({ input, session }) {
  if (session) checkSession()
  const { document } = shown()
  const { text, exports, shots } = runScript(document, input)
  for (const { node, format, place, scale } of exports) {
    if (format === 'png') writeFileSync(join(place, `${node.id}.png`), await draw(node, document, scale))
    else writeFileSync(place, `<div style="width:${node.width}px;height:${node.height}px"></div>\n`)
  }
  const pictures = await Promise.all(shots.map(node => draw(node, document)))
  return { text, pictures: pictures.map(picture => picture.toString('base64')) }
}

const ANSWERS = {
  open: ({ path }) => open(resolve(path)),
  shown,
  save,
  close: () => void documents.delete(shown().path),
  run,
  /** Of the document on show, for a session. */
  path() {
    checkSession()
    return shown().path
  },
}

const server = createServer(async (request, response) => {
  let text = ''
  for await (const piece of request.setEncoding('utf8')) text += piece
  const what = request.url.slice(1)
  if (what === 'session') return keepSession(response)
  try {
    const answer = await ANSWERS[what](JSON.parse(text))
    response.end(JSON.stringify(answer ?? null))
  } catch ({ message }) {
    response.writeHead(400).end(JSON.stringify({ message }))
  }
})

// ── Its start ────────────────────────────────────────────────────────────────────────────────────────────────────────

/** Also true when the running application couldn't open the document. */
const runsAlready = await ask(folder, 'open', { path: firstPath ?? '' }).then(
  () => true,
  ({ code }) => code !== 'ENOENT' && code !== 'ECONNREFUSED',
)
if (runsAlready) process.exit()

// An application that was killed leaves its socket behind.
const socket = join(folder, 'app.sock')
rmSync(socket, { force: true })
writeFileSync(join(folder, 'pid'), String(process.pid))
try {
  if (firstPath) open(firstPath)
} catch {
  // Without a document that can be read, the application shows its dashboard.
}
server.listen(socket)

// A test that was stopped doesn't close it, but its folder is removed.
setInterval(() => existsSync(ownPath) || process.exit(), 1000)

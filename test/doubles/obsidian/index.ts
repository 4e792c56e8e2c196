// Obsidian with the plugin that serves its vault, over https with a certificate of the plugin's own authority.
//
//   const obsidian = await startObsidian()
//   onTestFinished(() => obsidian.close())
//   obsidianConnector(obsidian.addresses)
//
// The application itself knows one port alone, 27124: one such test at a time.

import { createServer as createPlainServer } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { getRequestListener } from '@hono/node-server'
import { Hono } from 'hono'
import { makeCertificate } from '../certificate'
import { answerTools, type Tools } from '../hosted-mcp/tools'

export interface ObsidianDouble {
  addresses: { secure: string; plain: string }
  key: string
  version: string
  /** By their path in the vault. */
  notes: Record<string, string>
  /** What was asked with the key, and what without: "GET / key". */
  calls: string[]
  /** Fails every note that is written. */
  readOnly: boolean
  /** The plugin makes another authority, as it does in another vault. */
  renew(): void
  close(): Promise<void>
}

const HOST = '127.0.0.1'

/** `plain`: the user has switched https off. */
export async function startObsidian({ port = 0, plain = false } = {}): Promise<ObsidianDouble> {
  let authority = makeCertificate('Obsidian Local REST API')
  const app = new Hono()
  const listener = getRequestListener(app.fetch)
  const server = plain
    ? createPlainServer(listener)
    : createServer(makeCertificate(HOST, authority), listener)
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, HOST, resolve))
  const at = `${HOST}:${(server.address() as AddressInfo).port}`
  const closed = `${HOST}:1`
  const double: ObsidianDouble = {
    addresses: { secure: `https://${plain ? closed : at}`, plain: `http://${plain ? at : closed}` },
    key: 'a-key-that-the-plugin-has-made',
    version: '4.0.2',
    notes: { 'Ideas.md': 'A shop for tea.', 'Trips/Kyoto.md': 'See the garden.' },
    calls: [],
    readOnly: false,
    renew() {
      authority = makeCertificate('Obsidian Local REST API')
      if ('setSecureContext' in server) server.setSecureContext(makeCertificate(HOST, authority))
      server.closeAllConnections()
    },
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }

  const hasKey = (request: Request) => request.headers.get('authorization') === `Bearer ${double.key}`
  app.use(async (c, next) => {
    const key = c.req.header('authorization') ? ' key' : ''
    double.calls.push(`${c.req.method} ${c.req.path}${key}`)
    await next()
  })
  app.get('/', c =>
    c.json({
      status: 'OK',
      service: 'Obsidian Local REST API',
      authenticated: hasKey(c.req.raw),
      versions: { obsidian: '1.9.14', self: double.version },
    }),
  )
  app.get('/obsidian-local-rest-api.crt', c => c.text(authority.cert))
  app.post('/mcp/', async c => {
    if (!hasKey(c.req.raw)) return c.json({ message: 'Authorization required' }, 401)
    return answerTools(c.req.raw, await c.req.json(), toolsOf(double), 50)
  })
  app.all('/mcp/', c => c.body(null, 405))
  return double
}

function toolsOf(double: ObsidianDouble): Tools {
  const { notes } = double
  const paths = () => Object.keys(notes)
  return {
    vault_list: () => ({ files: [...new Set(paths().map(path => path.replace(/(\/).*/, '$1')))] }),
    vault_read: ({ path }) => notes[String(path)] ?? refuse(`${path} doesn’t exist`),
    vault_get_document_map: () => ({ headings: [] }),
    search_simple: ({ query }) => paths().filter(path => notes[path]!.includes(String(query))),
    search_query: () => [],
    tag_list: () => [],
    active_file_get_path: () => paths()[0],
    vault_write({ path, content }) {
      if (double.readOnly) refuse('EROFS: read-only file system')
      notes[String(path)] = String(content)
    },
    vault_delete: ({ path }) => void delete notes[String(path)],
  }
}

function refuse(message: string): never {
  throw new Error(message)
}

// Serves the double's repositories to a git that believes it talks to https://github.com: git reaches it through a
// proxy, trusts its certificate, and is otherwise the real one, with its real messages.

import { spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { makeCertificate } from '../certificate'
import { GIT_SETTINGS } from '../git-settings'
import { recordCall } from '../log'
import { refusePush } from './push-rules'
import { GIT_ENV } from './repository'
import type { GitHubState } from './state'

const HOST = 'github.com'

export interface GitHost {
  /** For whatever runs git. */
  env: Record<string, string>
  close(): Promise<void>
}

export async function startGitHost(state: GitHubState): Promise<GitHost> {
  const certificate = makeCertificate(HOST)
  const host = createSecureServer(certificate, (request, response) => {
    answer(state, request, response).catch(error => response.destroy(error))
  })
  const sockets = new Set<Duplex>()
  const proxy = createServer((_, response) => response.writeHead(403).end())
  proxy.on('connect', (request, socket) => {
    if (request.url !== `${HOST}:443`) {
      recordCall(state.log, { double: 'github-git', call: `CONNECT ${request.url}`, unknown: true })
      return socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    }
    sockets.add(socket)
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n')
    host.emit('connection', socket)
  })
  await new Promise<void>(resolve => proxy.listen(0, '127.0.0.1', resolve))

  const trusted = join(state.folder, 'github.pem')
  const config = join(state.folder, 'gitconfig')
  const { port } = proxy.address() as AddressInfo
  writeFileSync(trusted, certificate.cert)
  writeFileSync(
    config,
    `[include]\n\tpath = ${JSON.stringify(GIT_SETTINGS)}\n[http "https://${HOST}/"]\n\tproxy = http://127.0.0.1:${port}\n`,
  )
  return {
    env: { GIT_CONFIG_GLOBAL: config, GIT_SSL_CAINFO: trusted },
    close: () =>
      new Promise(resolve => {
        proxy.close(() => resolve())
        proxy.closeAllConnections()
        for (const socket of sockets) socket.destroy()
      }),
  }
}

async function answer(state: GitHubState, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { method = '', url = '', headers } = request
  const token = tokenOf(headers.authorization)
  const call = `${method} ${url}`
  recordCall(state.log, { double: 'github-git', call, token })
  const planned = state.plans.take(call)
  if (planned === 'hang') return
  if (typeof planned === 'object') {
    response.writeHead(planned.status ?? 200, planned.headers)
    response.end(String(planned.body ?? ''))
    return
  }
  const [, owner = '', name = '', rest = ''] = /^\/([^/]+)\/([^/]+?)(?:\.git)?(\/.*)$/.exec(url) ?? []
  const repository = state.find(decodeURIComponent(owner), decodeURIComponent(name))
  const moved = state.moved.get(`${owner}/${name}`.toLowerCase())
  if (!state.accepts(token) && (token || !repository || repository.private)) {
    response.writeHead(401, { 'www-authenticate': 'Basic realm="GitHub"' }).end()
  } else if (repository) {
    const pushed = rest === '/git-receive-pack' ? await buffer(request) : null
    const refused = pushed && (await refusePush(repository, state.scopesOf(token), pushed))
    if (refused) response.setHeader('content-type', 'application/x-git-receive-pack-result').end(refused)
    else serve(repository.path, rest, request, pushed, response, planned === 'break')
  } else if (moved) {
    response.writeHead(301, { location: `https://${HOST}/${moved.fullName}.git${rest}` }).end()
  } else {
    response.writeHead(404).end('Not Found')
  }
}

const tokenOf = (authorization = '') =>
  Buffer.from(authorization.replace(/^basic /i, ''), 'base64')
    .toString()
    .split(':')[1]

/** git's own program answers; with `breaks` the connection ends in the middle of what it says. */
function serve(
  path: string,
  rest: string,
  request: IncomingMessage,
  /** What was read of the request already. */
  body: Buffer | null,
  response: ServerResponse,
  breaks: boolean,
): void {
  const [route = '', query = ''] = rest.split('?')
  const { headers } = request
  const git = spawn('git', ['http-backend'], {
    env: {
      ...GIT_ENV,
      GIT_PROJECT_ROOT: path,
      GIT_HTTP_EXPORT_ALL: '1',
      REMOTE_USER: 'ana',
      PATH_INFO: route,
      QUERY_STRING: query,
      REQUEST_METHOD: request.method,
      CONTENT_TYPE: headers['content-type'],
      CONTENT_LENGTH: headers['content-length'],
      HTTP_CONTENT_ENCODING: headers['content-encoding'],
      GIT_PROTOCOL: headers['git-protocol'] as string | undefined,
    },
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  git.stdin.on('error', () => {})
  if (body) git.stdin.end(body)
  else request.pipe(git.stdin)
  response.on('close', () => git.kill())

  let head = Buffer.alloc(0)
  git.stdout.on('data', (piece: Buffer) => {
    if (response.headersSent) return response.write(piece)
    head = Buffer.concat([head, piece])
    const end = head.indexOf('\r\n\r\n')
    if (end < 0) return
    for (const line of head.subarray(0, end).toString().split('\r\n')) {
      const [, name = '', value = ''] = /^([^:]+): *(.*)$/.exec(line) ?? []
      if (name === 'Status') response.statusCode = Number.parseInt(value, 10)
      else response.setHeader(name, value)
    }
    const body = head.subarray(end + 4)
    if (breaks) response.write(body.subarray(0, body.length / 2), () => response.destroy())
    else response.write(body)
  })
  git.on('close', () => response.end())
}

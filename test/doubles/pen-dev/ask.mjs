// How the MCP server and the tests reach the running application: through a socket in its folder.

import { request } from 'node:http'
import { join } from 'node:path'

const send = (folder, what, body) =>
  new Promise((resolve, reject) => {
    // Each has a connection of its own: a kept one may be closed while the test is busy.
    const options = { socketPath: join(folder, 'app.sock'), path: `/${what}`, method: 'POST', agent: false }
    request(options, resolve).on('error', reject).end(JSON.stringify(body))
  })

/**
 * Rejects when the application isn't running, and with its own words when it refuses.
 * @param {string} folder
 * @param {string} what
 * @param {object} [body]
 * @returns {Promise<any>}
 */
export async function ask(folder, what, body = {}) {
  const response = await send(folder, what, body)
  let text = ''
  for await (const piece of response.setEncoding('utf8')) text += piece
  const answer = JSON.parse(text)
  if (response.statusCode !== 200) throw new Error(answer.message)
  return answer
}

/** Lasts until this process ends, however it does. `ended` hears when the application has. */
export async function attach(folder, ended) {
  const response = await send(folder, 'session', {})
  response.resume().once('close', ended)
}

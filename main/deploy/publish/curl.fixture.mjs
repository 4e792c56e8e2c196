// As much of curl as asks for a page's status on the host: -H "Host: NAME" … ADDRESS

import { get } from 'node:http'

const host = process.argv[process.argv.indexOf('-H') + 1].replace('Host: ', '')
const say = status => process.stdout.write(String(status))
get(process.argv.at(-1), { headers: { host } }, answer => {
  say(answer.statusCode)
  answer.resume()
}).on('error', () => say('000')) // As curl does when nothing answers.

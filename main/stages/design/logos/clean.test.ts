// What comes out of the cleaning is opened in the real browser: as a picture, as a document, and inside a page. Whatever an
// attack does, it asks for an address, and that is seen.

import { type Browser, chromium, type Page } from 'playwright-core'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../../../scripts/browser.mjs'
import { sanitizeSvg } from './clean'

const NS = 'xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink"'
const SHAPE = '<rect id="shape" width="90" height="90"/>'
const svg = (inner: string, attributes = '') =>
  `<svg ${NS} viewBox="0 0 100 100" width="100" height="100" ${attributes}>${inner}${SHAPE}</svg>`

const OUT = 'http://outside.test/x'
const RUN = `fetch('${OUT}')`

let browser: Browser
let page: Page
let shown = { body: '', contentType: '' }
let asked: string[] = []

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] })
  page = await browser.newPage({ viewport: { width: 400, height: 400 } })
  await page.route('**/*', route => {
    const url = route.request().url()
    if (url === 'http://page.test/') return route.fulfill(shown)
    if (!url.startsWith('data:')) asked.push(url)
    return route.fulfill({ status: 404, headers: { 'access-control-allow-origin': '*' } })
  })
})
afterAll(() => browser.close())

const asPicture = (text: string) =>
  `<!doctype html><body style="margin:0;background:#fff"><img width="400" height="400" src="data:image/svg+xml;base64,${Buffer.from(text).toString('base64')}">`

/** What the drawing asks for, wherever it is put, also when it is clicked. */
async function requestsOf(text: string): Promise<string[]> {
  asked = []
  for (const [body, contentType] of [
    [text, 'image/svg+xml'],
    [`<!doctype html><body>${text}`, 'text/html'],
    [asPicture(text), 'text/html'],
  ] as const) {
    shown = { body, contentType }
    await page.goto('http://page.test/')
    await page.mouse.click(40, 40)
    await page.evaluate(() => new Promise(resolve => setTimeout(resolve, 50))).catch(() => {})
  }
  return asked.filter(url => !url.endsWith('/favicon.ico'))
}

test.each([
  ['a script', svg(`<script>${RUN}</script>`)],
  ['a script by another prefix', svg(`<s:script xmlns:s="http://www.w3.org/2000/svg">${RUN}</s:script>`)],
  ['a script of another language', svg(`<h:script xmlns:h="http://www.w3.org/1999/xhtml">${RUN}</h:script>`)],
  ['a script from elsewhere', svg(`<script href="${OUT}.js"/>`)],
  [
    'an entity with a script',
    `<!DOCTYPE svg [<!ENTITY x "<script xmlns='http://www.w3.org/2000/svg'>${RUN}</script>">]>${svg('&x;')}`,
  ],
  ['an event of the drawing', svg('', `onload="${RUN}"`)],
  [
    'an event of a picture',
    svg(`<image href="data:image/png;base64,AAAA" width="9" height="9" onerror="${RUN}"/>`),
  ],
  ['an animated event', svg(`<animate attributeName="x" dur="1ms" onbegin="${RUN}"/>`)],
  ['a link that runs', svg(`<a href="javascript:${RUN}"><path d="M0 0H90V90H0Z"/></a>`).replace(SHAPE, '')],
  [
    'a link with a changing end',
    svg(
      `<a href="#"><set attributeName="href" to="javascript:${RUN}"/><path d="M0 0H90V90H0Z"/></a>`,
    ).replace(SHAPE, ''),
  ],
  ['a picture from elsewhere', svg(`<image href="${OUT}.png" width="9" height="9"/>`)],
  ['the same in the old spelling', svg(`<image xlink:href="${OUT}.png" width="9" height="9"/>`)],
  [
    'a picture that changes',
    svg(`<image width="9" height="9"><set attributeName="href" to="${OUT}.png"/></image>`),
  ],
  [
    'a picture within a filter',
    svg(`<filter id="f"><feImage href="${OUT}.png"/></filter><path filter="url(#f)" d="M0 0H90V90H0Z"/>`),
  ],
  ['a part of another drawing', svg(`<use href="/other.svg#a"/>`)],
  ['a paint from elsewhere', svg(`<path fill="url(${OUT}.svg#a)" d="M0 0H90V90H0Z"/>`)],
  ['a mask in a style', svg(`<path style="mask:url('${OUT}.svg#a')" d="M0 0H90V90H0Z"/>`)],
  ['a ground in a style', svg('', `style="background:url(${OUT}.png)"`)],
  ['a hidden address', svg('', `style="background:u\\72l(${OUT}.png)"`)],
  ['a set of pictures', svg('', `style="background-image:image-set('${OUT}.png' 1x)"`)],
  ['an imported stylesheet', svg(`<style>@import url(${OUT}.css);</style>`)],
  ['an imported stylesheet without url', svg(`<style>@import '${OUT}.css'</style>`)],
  ['a rule with an address', svg(`<style>rect{mask:url(${OUT}.svg#m)}</style>`)],
  ['a rule behind a comment', svg(`<style>/* } */rect{mask:u/**/rl(x);mask:url(/**/${OUT}.svg#m)}</style>`)],
  [
    'a font',
    svg(
      `<style>@font-face{font-family:a;src:url(${OUT}.woff)}text{font-family:a}</style><text y="50">a</text>`,
    ),
  ],
  ['a stylesheet of the document', `<?xml-stylesheet href="${OUT}.css"?>${svg('')}`],
  [
    'a page within',
    svg(
      `<foreignObject width="90" height="90"><iframe xmlns="http://www.w3.org/1999/xhtml" src="${OUT}"/></foreignObject>`,
    ),
  ],
  ['a picture in the title', svg(`<title><img src="${OUT}.png"/></title>`)],
  ['a picture in the style', svg(`<style><img src="${OUT}.png"/></style>`)],
])('%s does nothing any more', async (_, attack) => {
  expect(await requestsOf(attack), 'the attack itself').not.toEqual([])
  const clean = sanitizeSvg(attack)
  // With an entity of elements, nothing can be said about the rest.
  if (clean === null) return expect(attack).toContain('ENTITY')
  expect(await requestsOf(clean)).toEqual([])
  expect(clean).toMatch(/<(?:rect|path) /)
})

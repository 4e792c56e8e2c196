// What comes out of the cleaning is opened in the real browser, as a document and inside a page: as a picture it could do
// nothing anyway. Whatever an attack does, it asks for an address, and that is seen.

import { type Browser, chromium, type Frame } from 'playwright-core'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../../../scripts/browser.mjs'
import { sanitizeSvg } from './clean'

/**
 * Both namespaces are bound, so the texts can use href as well as the older xlink:href.
 */
const NS = 'xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink"'
/**
 * A harmless shape that goes along with the texts below. Finding it after the cleaning shows that
 * the drawing was cleaned and not just thrown away.
 */
const SHAPE = '<rect id="shape" width="90" height="90"/>'
const svg = (inner: string, attributes = '') =>
  `<svg ${NS} viewBox="0 0 100 100" width="100" height="100" ${attributes}>${inner}${SHAPE}</svg>`

/**
 * The host is never reached: the route set up in beforeAll answers every request of the page. RUN
 * has single quotes only, so it fits into an attribute with double quotes.
 */
const OUT = 'http://outside.test/x'
const RUN = `fetch('${OUT}')`

/**
 * Base64 spares the quotes and angle brackets of the drawing from being escaped in the attribute.
 */
const asPicture = (text: string) =>
  `<img width="400" height="400" src="data:image/svg+xml;base64,${Buffer.from(text).toString('base64')}">`

/**
 * Each text has to ask for an address by itself when it isn't cleaned, or its test fails. Where
 * SHAPE is taken out again, a path stays in the drawing for the last check to find.
 */
const attacks: [name: string, text: string][] = [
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
]

/**
 * Started once in beforeAll and shared with the tests of ordinary drawings further down, which
 * open pages of their own in it.
 */
let browser: Browser
/** What each attack, and what is left of it, has asked for, as a document or inside a page. */
const requests = { attack: attacks.map(() => [] as string[]), cleaned: attacks.map(() => [] as string[]) }

// All texts are loaded at once, each in frames of its own below a single page. The requests are
// sorted by the frame they come from, and the tests only read the finished lists.
beforeAll(async () => {
  // When findBrowser has nothing, undefined leaves it to Playwright to look for its own browser.
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] })
  const pages = new Map<string, { body: string; contentType: string; asked: string[] }>()
  attacks.forEach(([, attack], index) => {
    // A refused text becomes an empty one, which asks for nothing. That alone would look like
    // success, so the test also checks that a shape is left.
    for (const [which, text] of [
      ['attack', attack],
      ['cleaned', sanitizeSvg(attack) ?? ''],
    ] as const) {
      // This is the very array in requests, not a copy. Both frames of a text share it, so what
      // the route pushes later is what the test reads.
      const asked = requests[which][index]!
      const add = (as: string, body: string, contentType: string) =>
        pages.set(`http://page.test/${which}/${index}/${as}`, { body, contentType, asked })
      // The text is read once by the XML parser and once by the HTML parser. They treat prefixes,
      // entities and unclosed elements differently, so a text may act in only one of them.
      add('document', text, 'image/svg+xml')
      add('inside', `<!doctype html><body>${text}`, 'text/html')
    }
  })
  const page = await browser.newPage()
  // Has to be in place before goto, as it also serves the page itself. A request is either for one
  // of the prepared documents, for the page that holds the frames, or made by one of the texts.
  await page.route('**/*', route => {
    const url = route.request().url()
    const known = pages.get(url)
    if (known) return route.fulfill(known)
    if (url === 'http://page.test/') {
      const frames = [...pages.keys()].map(address => `<iframe src="${address}"></iframe>`)
      return route.fulfill({ contentType: 'text/html', body: `<!doctype html>${frames.join('')}` })
    }
    // A frame inside a drawing asks on its own behalf, and its address isn't among the prepared
    // ones. Going up through the parents finds the text that it belongs to. The outermost page
    // isn't in the map and is passed over.
    for (let frame: Frame | null = route.request().frame(); frame; frame = frame.parentFrame()) {
      pages.get(frame.url())?.asked.push(url)
    }
    // Every request gets an answer, because one left open could hold up the load event that goto
    // waits for.
    return route.fulfill({ status: 404, headers: { 'access-control-allow-origin': '*' } })
  })
  await page.goto('http://page.test/')
  // The script links act only on a click. An SVG link has no click method as HTML elements do, so
  // the event is dispatched by hand. Frames without a link are passed over.
  const click = () => document.querySelector('a')?.dispatchEvent(new MouseEvent('click'))
  await Promise.all(page.frames().map(frame => frame.evaluate(click)))
  // Requests of animations and of clicked links may come after the load event, so they get a
  // moment to arrive.
  await page.waitForTimeout(300)
})
afterAll(() => browser.close())

// The index leads from each row back to its two lists in requests, so the order of attacks must
// stay the same in both.
test.each(attacks.map(([name, attack], index) => ({ name, attack, index })))(
  '$name does nothing any more',
  ({ attack, index }) => {
    // An empty list for the cleaned text proves something only if the text does ask for an address
    // when it is left as it was.
    expect(requests.attack[index], 'the attack itself').not.toEqual([])
    expect(requests.cleaned[index]).toEqual([])
    // With an entity that stands for elements, nothing can be said about the rest.
    if (!attack.includes('ENTITY')) expect(sanitizeSvg(attack)).toMatch(/<(?:rect|path) /)
  },
)

/**
 * A picture that carries its own data asks for nothing, so it has to survive the cleaning, unlike
 * pictures from elsewhere. The pattern in the third drawing below shows it.
 */
const DOT =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

/** As drawing programs write them. */
const ordinary: Record<string, string> = {
  'namespaces as entities, notes of the program, classes': `\uFEFF<?xml version="1.0" encoding="utf-8"?>
<!-- Generator: a drawing program -->
<!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 1.1//EN" "http://www.w3.org/Graphics/SVG/1.1/DTD/svg11.dtd" [
  <!ENTITY ns_svg "http://www.w3.org/2000/svg"> <!ENTITY ns_own "http://ns.program.test/1.0/">
  <!ENTITY st0 "fill:#E4572E;stroke:#14213D;font-family:'Serif';"> <!ENTITY all "&ns_svg;&ns_own;">
]>
<svg version="1.1" id="Layer_1" xmlns:i="&ns_own;" xmlns="&ns_svg;" x="0px" y="0px" width="120px" height="120px" enable-background="new 0 0 120 120" xml:space="preserve">
<style type="text/css"><![CDATA[ /* colors */ .st1{fill:#14213D;} g > .st2 , #dot{fill:none;stroke:#2A9D8F;stroke-width:6;stroke-miterlimit:10;} @media print { .st1{fill:red} } .st3{opacity:0.5;enable-background:new;}]]></style>
<switch><foreignObject requiredExtensions="&ns_own;" x="0" y="0" width="1" height="1"><i:notes/></foreignObject>
<g i:extraneous="self"><path style="&st0;" d="M10,10h40v40H10z"/><rect x="60" y="10" class="st1 st3" width="50" height="40"/><circle class="st2" cx="35" cy="85" r="20"/><circle id="dot" cx="85" cy="85" r="20"/></g></switch></svg>`,

  'an editor’s own elements, gradients that take from others, text with spans': `<svg width="60mm" height="60mm" viewBox="0 0 60 60" ${NS} xmlns:editor="http://editor.test/ns" xmlns:svg="http://www.w3.org/2000/svg">
<editor:namedview id="view" pagecolor="#fff"><editor:grid/></editor:namedview><metadata><editor:a/></metadata>
<defs id="defs"><linearGradient id="base"><stop style="stop-color:#0f7287;stop-opacity:1" offset="0"/><stop style="stop-color:#e4572e;stop-opacity:0.2" offset="1"/></linearGradient>
<linearGradient xlink:href="#base" id="slope" x1="5" y1="5" x2="55" y2="40" gradientUnits="userSpaceOnUse" gradientTransform="matrix(1,0,0,0.8,0,2)"/></defs>
<svg:g editor:label="Layer 1" transform="translate(2 2)"><path style="fill:url(#slope);stroke:#000000;stroke-width:1;stroke-linejoin:round;-editor-thing:x" d="M 5,5 H 50 V 30 Z"/>
<text xml:space="preserve" style="font-style:normal;font-weight:bold;font-size:9px;line-height:1.25;font-family:sans-serif;-editor-font-name:'sans-serif Bold'" x="4" y="48"><tspan x="4" y="48">Tide &amp; <tspan style="fill:#0f7287">co</tspan></tspan></text></svg:g></svg>`,

  'clip paths, masks, shadows, pictures in patterns': `<svg width="200" height="200" viewBox="0 0 200 200" fill="none" ${NS}>
<g clip-path="url(#clip0)"><rect width="200" height="200" fill="white"/><mask id="mask0" style="mask-type:alpha" maskUnits="userSpaceOnUse" x="20" y="20" width="90" height="90"><circle cx="65" cy="65" r="45" fill="#D9D9D9"/></mask>
<g mask="url(#mask0)"><rect x="20" y="20" width="90" height="50" fill="#7B61FF"/></g>
<g filter="url(#shadow)"><rect x="110" y="110" width="60" height="60" rx="12" fill="url(#radial)"/></g><rect x="20" y="130" width="50" height="50" fill="url(#pattern0)"/></g>
<defs><filter id="shadow" x="100" y="104" width="80" height="84" filterUnits="userSpaceOnUse" color-interpolation-filters="sRGB"><feFlood flood-opacity="0" result="BackgroundImageFix"/><feColorMatrix in="SourceAlpha" type="matrix" values="0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 127 0" result="hardAlpha"/><feOffset dy="4"/><feGaussianBlur stdDeviation="4"/><feComposite in2="hardAlpha" operator="out"/><feColorMatrix type="matrix" values="0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0.5 0"/><feBlend mode="normal" in2="BackgroundImageFix" result="e"/><feBlend mode="normal" in="SourceGraphic" in2="e" result="shape"/></filter>
<radialGradient id="radial" cx="0" cy="0" r="1" gradientUnits="userSpaceOnUse" gradientTransform="translate(140 140) rotate(90) scale(40)"><stop stop-color="#FFD166"/><stop offset="1" stop-color="#EF476F"/></radialGradient>
<pattern id="pattern0" patternContentUnits="objectBoundingBox" width="1" height="1"><use xlink:href="#image0" transform="scale(0.5)"/></pattern><clipPath id="clip0"><rect width="190" height="190" fill="white"/></clipPath><image id="image0" width="1" height="1" xlink:href="${DOT}"/></defs></svg>`,

  'shapes that are used again and again': `<svg ${NS} viewBox="0 0 100 100"><defs><g><g id="glyph"><path d="M0 0h12v18h-12z"/></g></g><path id="leaf" d="M0 0q20 0 20 20q-20 0-20-20"/>
<symbol id="sign" viewBox="0 0 10 10"><circle cx="5" cy="5" r="5"/><use xlink:href="#leaf" transform="scale(.3)" fill="#fff"/></symbol>
<g id="word" fill="#14213D"><use xlink:href="#glyph" x="5" y="10"/><use xlink:href="#glyph" x="22" y="14"/><use xlink:href="#sign" x="40" y="5" width="30" height="30" fill="#E4572E"/></g>
<clipPath id="cut"><use xlink:href="#leaf" transform="scale(3)" x="5" y="1"/></clipPath></defs>
<use xlink:href="#word"/><g id="both"><use xlink:href="#word" transform="translate(0 40)" opacity=".5"/></g><use xlink:href="#both" x="25" y="20"/><rect width="100" height="60" y="30" fill="#2A9D8F" clip-path="url(#cut)"/></svg>`,

  'without a namespace, with a ground, markers and blended layers': `<svg width="100" height="100" style="background:#fdf0d5"><defs><marker id="end" markerWidth="4" markerHeight="4" refX="2" refY="2" orient="auto"><path d="M0 0L4 2L0 4z" fill="context-stroke"/></marker></defs>
<a href="https://example.com"><path d="M10 80L50 20L80 70" fill="none" stroke="rgb(20,33,61)" stroke-width="5" stroke-dasharray="3 1" marker-end="url('#end')"/></a><g style="mix-blend-mode:multiply;isolation:isolate"><circle r="25" cx="40" cy="60" fill="hsl(10 80% 60%)"/><circle r="25" cx="60" cy="60" fill="teal"/></g><text x="5" y="15">By <a href="https://example.com">us</a></text></svg>`,
}

// Compares what a browser paints before and after the cleaning, so the markup may change as long
// as the picture doesn't.
test.each(Object.entries(ordinary))('%s: it looks as before', async (_, text) => {
  // A refused drawing becomes an empty picture here and fails the comparison below.
  const clean = sanitizeSvg(text) ?? ''
  // Names of programs and editors, entity declarations and comments all have to be gone, also from
  // the namespaces.
  expect(clean).not.toMatch(/program|editor|ENTITY|<!--/)
  // The viewport is exactly as large as the picture that asPicture makes, so with no margin around
  // it the screenshot holds the drawing alone.
  const page = await browser.newPage({ viewport: { width: 400, height: 400 } })
  // The raw buffer has one number per colour channel, so two screenshots can be compared position
  // by position.
  const look = async (svg: string) => {
    await page.setContent(`<body style="margin:0">${asPicture(svg)}`)
    return sharp(await page.screenshot())
      .raw()
      .toBuffer()
  }
  // A browser shows no picture without the namespace.
  const before = await look(
    text.includes('xmlns') ? text : text.replace('<svg ', `<svg ${NS} viewBox="0 0 100 100" `),
  )
  const after = await look(clean)
  await page.close()
  // Two blank pictures would be equal too. Counting the different channel values makes sure that
  // something was painted at all.
  expect(new Set(before).size, 'something to see').toBeGreaterThan(20)
  // A channel may be off by up to 8 of 255, for small differences in rounding: 200 and 208 count
  // as equal, 200 and 209 don't. Not a single channel may differ by more.
  expect(before.filter((value, at) => Math.abs(value - after[at]!) > 8).length).toBe(0)
})

/**
 * Fills a text up to a million characters without going over, since repeat drops the fraction. For
 * the declarations, 15 characters of start and 6 of end leave 999,979, which is 83,331 units of 12
 * and a text of 999,993.
 */
const long = (unit: string, start = `<svg ${NS}>`, end = '</svg>') =>
  start + unit.repeat((1_000_000 - start.length - end.length) / unit.length) + end

// Some of these texts are long, others are short but grow when drawn. 900 uses of 900 shapes make
// 810,000 shapes, and twenty levels of nine uses make 9 to the power of 20. References that lead
// back to themselves have no end at all.
test.each([
  ['scripts that never end', long('<script')],
  ['elements that never end', long('<g>')],
  ['elements in each other', `<svg ${NS}>${'<g>'.repeat(9e4)}${'</g>'.repeat(9e4)}</svg>`],
  ['declarations that never end', long('<!ENTITY a "', '<!DOCTYPE svg [')],
  [
    'a long entity, often',
    long('&a;', `<!DOCTYPE svg [<!ENTITY a "${'a'.repeat(1e5)}">]><svg ${NS}><text>`, '</text></svg>'),
  ],
  [
    'a rule for each element, for each element',
    `<svg ${NS}><style>${'.a{fill:red}'.repeat(4e4)}</style>${'<path class="a"/>'.repeat(3e4)}</svg>`,
  ],
  [
    'uses of uses',
    `<svg ${NS}>${SHAPE}${[...Array(20).keys()].map(i => `<g id="a${i}">${`<use href="#a${i - 1}"/>`.repeat(9)}</g>`).join('')}</svg>`.replaceAll(
      '#a-1',
      '#shape',
    ),
  ],
  ['a use of itself', `<svg ${NS}><g id="a"><use href="#a"/>${SHAPE}</g><use href="#a"/></svg>`],
  [
    'a class that masks itself',
    `<svg ${NS}><style>.a{mask:url(#m)}</style><mask id="m"><path class="a"/></mask><path class="a"/></svg>`,
  ],
  ['dashes without an end', `<svg ${NS}><path stroke-dasharray="1" d="M1e999 0L1e999 9"/></svg>`],
  [
    'many uses of much',
    `<svg ${NS}><g id="a">${SHAPE.repeat(900)}</g>${'<use href="#a"/>'.repeat(900)}</svg>`,
  ],
  [
    'a million dashes',
    `<svg ${NS}>${'<path d="M0 0H90V90" stroke="red" stroke-dasharray=".001"/>'.repeat(9)}</svg>`,
  ],
  [
    'many far blurs',
    `<svg ${NS} viewBox="0 0 100 100"><filter id="a"><feGaussianBlur stdDeviation="10"/></filter>${'<circle r="45" filter="url(#a)"/>'.repeat(200)}</svg>`,
  ],
  [
    'blurs of blurs in a large region',
    `<svg ${NS} viewBox="0 0 100 100"><filter id="a" x="-20" y="-20" width="40" height="40">${'<feGaussianBlur stdDeviation="2"/>'.repeat(100)}</filter>${'<circle r="20" filter="url(#a)"/>'.repeat(3)}</svg>`,
  ],
  ...['mask', 'clip-path', 'fill', 'marker-mid', 'filter'].map(property => {
    // The element that a property refers to. A mask and a filter have the same name as their
    // property, so they fall through to it.
    const name = { 'clip-path': 'clipPath', fill: 'pattern', 'marker-mid': 'marker' }[property] ?? property
    // Each path refers to the next level. The last level, a8, names an a9 that doesn't exist, so
    // the chain is deep but not circular. Filters don't nest this way and get their cost from the
    // number of blurs instead.
    const inner = (id: number) =>
      name === 'filter'
        ? '<feGaussianBlur stdDeviation="9"/>'
        : `<path ${property}="url(#a${id + 1})" d="M0 0h9h9v9h9"/>`
    // Nine copies on each of nine levels multiply: the single path at the end leads to 9 to the
    // power of 9, about 387 million, paths in the deepest level. A filter holds 900 blurs in a
    // row.
    const level = (id: number) =>
      `<${name} id="a${id}">${inner(id).repeat(name === 'filter' ? 900 : 9)}</${name}>`
    return [
      `${name} in ${name}`,
      `<svg ${NS}>${[...Array(9).keys()].map(level).join('')}<path ${property}="url(#a0)" d="M0 0h9h9v9h9"/></svg>`,
    ]
  }),
])('%s: refused at once, before a browser is busy with it', (_, text) => {
  // Not by the clock: the machine may be busy with other tests.
  const before = process.cpuUsage()
  expect(sanitizeSvg(text!)).toBeNull()
  // In microseconds, so two seconds of computing. Given the earlier reading, cpuUsage returns only
  // what was used since then.
  expect(process.cpuUsage(before).user).toBeLessThan(2_000_000)
})

// A drawing without a viewBox gets one from its size, with the unit dropped, so 100% counts as
// 100. A size that isn't a number gives none, and a viewBox that is already there wins over the
// size.
test.each([
  ['width="120px" height="40"', '0 0 120 40'],
  ['width="100%" height="40"', '0 0 100 40'],
  ['width="auto" height="40"', undefined],
  ['width="12" height="40" viewBox="0 0 6 20"', '0 0 6 20'],
])('<svg %s> has the view %s', (size, view) => {
  // A refused drawing would give undefined as well, so the row with auto shows only that no view
  // was made up.
  expect(/viewBox="([^"]*)"/.exec(sanitizeSvg(`<svg ${size}><path/></svg>`) ?? '')?.[1]).toBe(view)
})

// In order: nothing, no markup, another root element, a tag that isn't closed, an attribute
// without quotes, and a drawing in which nothing visible is left once the picture from elsewhere
// is taken out.
test.each([
  '',
  'none',
  '<html><svg><path/></svg></html>',
  '<svg><path></svg>',
  '<svg><path d=M0/></svg>',
  '<svg><g/><image href="http://a.test/a.png"/></svg>',
])('no drawing: %s', text => expect(sanitizeSvg(text)).toBeNull())

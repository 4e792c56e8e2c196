// Lists what a cleaned SVG may consist of. Everything else is left out: scripts, animations, foreign documents, and notes that drawing
// programs keep for themselves.

const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/))

/** Elements that draw something. */
export const SHAPES = words('path rect circle ellipse polygon polyline line text use image')

/** Elements of a filter that each work on all of its pixels. */
export const FILTER_STEPS = words(`
  feBlend feColorMatrix feComponentTransfer feComposite feConvolveMatrix feDiffuseLighting feDisplacementMap
  feDropShadow feFlood feGaussianBlur feMerge feMorphology feOffset feSpecularLighting feTile feTurbulence`)

export const ELEMENTS = new Set([
  ...SHAPES,
  ...FILTER_STEPS,
  ...words(`
    svg g defs symbol switch title desc style tspan textPath
    linearGradient radialGradient stop pattern clipPath mask marker filter
    feDistantLight feFuncA feFuncB feFuncG feFuncR feMergeNode fePointLight feSpotLight`),
])

/** Elements whose text counts: it is shown, describes the drawing, or styles it. */
export const TEXTS = words('text tspan textPath title desc style')

/** Properties that may stand in attributes as well as in styles. */
export const PROPERTIES = words(`
  alignment-baseline background-color baseline-shift clip-path clip-rule color color-interpolation
  color-interpolation-filters cx cy direction display dominant-baseline fill fill-opacity fill-rule filter flood-color
  flood-opacity font font-family font-feature-settings font-kerning font-size font-size-adjust font-stretch font-style
  font-variant font-variant-caps font-variant-ligatures font-variant-numeric font-variation-settings font-weight height
  image-rendering isolation letter-spacing lighting-color line-height marker marker-end marker-mid marker-start mask
  mask-type mix-blend-mode opacity overflow paint-order r rx ry shape-rendering stop-color stop-opacity stroke
  stroke-dasharray stroke-dashoffset stroke-linecap stroke-linejoin stroke-miterlimit stroke-opacity stroke-width
  text-anchor text-decoration text-orientation text-rendering text-transform transform transform-box transform-origin
  unicode-bidi vector-effect visibility white-space width word-spacing writing-mode x y`)

/** Attributes that no style can set. */
export const ATTRIBUTES = words(`
  amplitude aria-hidden aria-label aria-labelledby azimuth baseFrequency bias class clipPathUnits d diffuseConstant
  divisor dx dy edgeMode elevation exponent filterUnits fr fx fy gradientTransform gradientUnits id in in2 intercept k1
  k2 k3 k4 kernelMatrix kernelUnitLength lang lengthAdjust limitingConeAngle markerHeight markerUnits markerWidth
  maskContentUnits maskUnits media method mode numOctaves offset operator order orient pathLength patternContentUnits
  patternTransform patternUnits points pointsAtX pointsAtY pointsAtZ preserveAlpha preserveAspectRatio primitiveUnits
  radius refX refY requiredExtensions result role rotate scale seed side slope spacing specularConstant
  specularExponent spreadMethod startOffset stdDeviation stitchTiles surfaceScale systemLanguage tableValues targetX
  targetY textLength type values version viewBox x1 x2 xChannelSelector y1 y2 yChannelSelector z`)

/** Functions that a value may call: for colors and transforms. Others may load something. */
export const FUNCTIONS = words(`
  rgb rgba hsl hsla hwb lab lch oklab oklch color matrix rotate scale scalex scaley skew skewx skewy translate translatex
  translatey`)

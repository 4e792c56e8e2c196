// Finds out the name that a computer is sold under, as "Lenovo ThinkPad X1", from what its firmware says.

/** What the firmware says where the computer's maker has filled in nothing. */
const PLACEHOLDER =
  /^(to be filled.*|system (product name|manufacturer|version)|default string|not (applicable|specified)|none|n\/a|o\.?e\.?m\.?|x\.x|0+|1234567890|invalid|unknown)$/i

const BRANDS: [vendor: RegExp, brand: string][] = [
  [/^dell\b/i, 'Dell'],
  [/^(hp|hewlett)/i, 'HP'],
  [/^lenovo\b/i, 'Lenovo'],
  [/^asus/i, 'ASUS'],
  [/^acer\b/i, 'Acer'],
  [/^microsoft\b/i, 'Microsoft'],
  [/^(msi\b|micro-star)/i, 'MSI'],
  [/^samsung\b/i, 'Samsung'],
  [/^gigabyte\b/i, 'Gigabyte'],
  [/^positivo\b/i, 'Positivo'],
]

/** The end of a company's name that isn't its brand: "Framework Computer Inc" is Framework. */
const COMPANY = /[\s,]+(inc|corp|corporation|co|ltd|llc|gmbh|limited|international|technology|computer)\b.*$/i

type Value = string | null | undefined

/** Null: the firmware doesn't name a model. */
export function modelName(vendor: Value, product: Value, version: Value): string | null {
  const maker = filled(vendor)
  const brand = maker && (BRANDS.find(([begins]) => begins.test(maker))?.[1] ?? maker.replace(COMPANY, ''))
  // Lenovo has the name that people know in the field for the version.
  const model = (brand === 'Lenovo' && filled(version)) || filled(product)
  if (!model) return null
  return brand && !model.toLowerCase().startsWith(brand.toLowerCase()) ? `${brand} ${model}` : model
}

/** Null: the field is empty, or has only a placeholder. */
function filled(value: Value): string | null {
  const text = value?.replace(/\s+/g, ' ').trim()
  return text && !PLACEHOLDER.test(text) ? text : null
}

/** Commands of TeX for which a text has a sign of its own. */
const SIGNS = new Map(
  Object.entries({
    times: '×',
    cdot: '·',
    div: '÷',
    pm: '±',
    approx: '≈',
    infty: '∞',
    to: '→',
    quad: ' ',
    le: '≤',
    leq: '≤',
    ge: '≥',
    geq: '≥',
    ne: '≠',
    neq: '≠',
    ldots: '…',
    dots: '…',
    pi: 'π',
    alpha: 'α',
    beta: 'β',
    theta: 'θ',
    lambda: 'λ',
    mu: 'μ',
    sigma: 'σ',
    Delta: 'Δ',
  }),
);
const RAISED = new Map(Object.entries({ '+': '⁺', '-': '⁻', n: 'ⁿ' }));
for (const [digit, sign] of [...'⁰¹²³⁴⁵⁶⁷⁸⁹'].entries()) RAISED.set(String(digit), sign);

/** A formula of TeX as people type one: "1/2 × x²". One for which that isn't enough stays as it is written. */
export function plainFormula(tex: string): string {
  let text = tex
    .replace(/\^(?:\\circ(?![a-z])|\{\\circ\})/gi, '°')
    .replace(/\\(?:left|right)(?=[()[\]|])/g, '')
    .replace(/\\([a-z]+)/gi, (command, name: string) => SIGNS.get(name) ?? command)
    .replace(/\\[,;: ]/g, ' ')
    .replace(/\\([%$#&])|\{([.,])\}/g, '$1$2');
  // From the inside out.
  for (let before = ''; before !== text; ) {
    before = text;
    text = text
      .replace(/\\(?:text|textbf|mathrm|mathbf)\{([^{}\\]*)\}/g, '$1')
      .replace(/_\{([\p{L}\p{N}]+)\}(?![\p{L}\p{N}])/gu, '_$1')
      .replace(/\^(?:\{([^{}\\]+)\}|([\p{L}\p{N}]))/gu, (_, group?: string, sign?: string) =>
        raised(group ?? sign ?? ''),
      )
      .replace(/\\sqrt\{([^{}\\]+)\}(?![\p{L}\p{N}])/gu, (_, root: string) => `√${operand(root)}`)
      .replace(FRACTION, (_, whole: string, above: string, below: string) => {
        const fraction = `${operand(above)}/${operand(below)}`;
        return whole ? `${whole} ${fraction}` : fraction;
      });
  }
  return /[\\{}]/.test(text) ? tex : text.replace(/\s+/g, ' ').trim();
}

/** Not within a product, where "1/2x" would be another number. A digit before it makes "2 1/2". */
const FRACTION =
  /(?<![\p{L}\p{N})/^_.,])(\d*)\\[dt]?frac\{([^{}\\]+)\}\{([^{}\\]+)\}(?![\p{L}\p{N}(^_/\\√])/gu;

const operand = (text: string) => (/^(?:[\d.,]+|\p{L}+)$/u.test(text) ? text : `(${text})`);

function raised(text: string): string {
  const signs = [...text].map((sign) => RAISED.get(sign));
  return signs.includes(undefined) ? `^(${text})` : signs.join('');
}

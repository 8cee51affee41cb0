/** Texts of 200 kB that an expression reads for half a minute where it tries again from each place. */
import { expect } from 'vitest'

/** The largest field takes 200,000 characters. */
const SIZE = 199_990
const filled = (piece: string) => piece.repeat(Math.ceil(SIZE / piece.length)).slice(0, SIZE)

const WORST = {
  'blanks in quotes': `"${filled(' ')}x\n"`,
  'line breaks in quotes': `"${filled('\n')}x"`,
  'open quotes': filled(',"x""'),
  'quote marks': filled('"'),
  'blanks between words': `字${filled(' ')}x`,
  tabs: `x${filled('\t')}x`,
  'empty lines': `${filled('\r\n ')}x`,
  commas: `${filled(',')}x`,
  points: `${filled('.')}x`,
  digits: `${filled('1')}x`,
  'digits in groups': `${filled('1,')}x`,
  minuses: `${filled('-')}1x`,
  brackets: filled('(（'),
  'accents on one letter': `a${filled('\u0301').slice(SIZE / 2)}${filled('\u0316').slice(SIZE / 2)}`,
  'clauses without an end': filled('违约金1定金'),
  'names without an end': filled('甲 自年月'),
  letters: filled('a'),
  'opening marks': filled('「【{'),
}

/** Reading takes some milliseconds on a quiet machine. */
export async function expectSoonRead(read: (text: string) => unknown) {
  for (const [worst, text] of Object.entries(WORST)) {
    const start = performance.now()
    await read(text)
    // In a text without Chinese, nothing looks for an expression with Chinese.
    await read(`${text}字元`)
    expect(performance.now() - start, worst).toBeLessThan(5000)
  }
}

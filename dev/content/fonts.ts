import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import subset from 'subset-font'
import { emptyFolder, inResources } from './files.ts'

// The heaviest weight of a free Chinese typeface, with the characters that videos need.

const FONT = '@expo-google-fonts/noto-sans-sc'

/** The national set of 6,763 characters, in the order of its code. */
export function commonCharacters(): string {
  const codes: number[] = []
  for (let row = 0xb0; row <= 0xf7; row++) for (let cell = 0xa1; cell <= 0xfe; cell++) codes.push(row, cell)
  return new TextDecoder('gb18030').decode(new Uint8Array(codes))
}

/** Characters of names and of spoken language that the set lacks. */
const MORE =
  '喆堃玥珺瑄煊犇垚镕淼骉焱晢昉旻昇晔曌祎祐禛稞笙筠绚翀芃荻莙蓥蔺蕙虓袆诩谞贇赟轶邕郗郦钰钧铄铖铠锟镠阗隽霈鞠韫颀骁鲲黉黛龑咗哋唔啲嘅嘢囍冇' +
  '堯婳媖嫄嬅岽崟弢怿恺昕昱暐曈柷栩桉榕槃樾欤泓泮洸涵淏渼湉滢漪澍灏炅炜烨焜煜熠玎玏玒玕玚玠玢玦玭珈珉珏珩珮琇琎琏琚琛琤琨琪琬琮琯琰瑀瑆瑑瑗瑜瑢瑭瑶璁璆璇璟璠璥璨璩璪璿'

const MARKS = [
  [0x20, 0x17f], // Latin
  [0x370, 0x45f], // Greek and Cyrillic
  [0x2000, 0x27ff], // marks, currencies, arrows, numbers in circles
  [0x3000, 0x33ff],
  [0xff00, 0xffef],
] as const

export async function makeFonts(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'lanyin-fonts-'))
  try {
    execFileSync('npm', ['install', '--no-save', '--prefix', folder, FONT], { stdio: 'inherit' })
    const marks = MARKS.flatMap(([from, to]) => Array.from({ length: to - from + 1 }, (_, i) => from + i))
    const characters = commonCharacters() + MORE + String.fromCodePoint(...marks)
    const whole = readFileSync(join(folder, 'node_modules', FONT, '900Black', 'NotoSansSC_900Black.ttf'))
    const font = await subset(whole, characters)
    emptyFolder('fonts')
    writeFileSync(inResources('fonts', 'poster.ttf'), font)
    copyFileSync(new URL('font-licence.txt', import.meta.url), inResources('fonts', 'LICENSE.txt'))
  } finally {
    rmSync(folder, { recursive: true })
  }
}

// Phones film in HDR, and some cameras with pixels that aren't square. These filters turn both into what every player
// shows alike. They are those that every FFmpeg brings: `zscale` is missing in many.

/** Numbers are kept with room for what is brighter than white. */
const ROOM = 4

/** What FFprobe says of how a picture is coded. */
export interface Coding {
  sample_aspect_ratio?: string
  color_space?: string
  color_range?: string
  color_transfer?: string
}

interface Curve {
  light: string // of a number `ld(0)` from 0 to 1, as a share of white
  number: string // for such a share `ld(0)`, in usual video
}

/** HLG says how much light the camera saw, PQ how much a screen is to give. */
const CURVES: Record<string, Curve> = {
  'arib-std-b67': {
    light: 'if(lte(ld(0),0.5),ld(0)*ld(0)/3,(exp((ld(0)-0.55991073)/0.17883277)+0.28466892)/12)/0.265',
    number: 'if(lt(ld(0),0.018),4.5*ld(0),1.099*pow(ld(0),0.45)-0.099)',
  },
  smpte2084: {
    light:
      'st(1,pow(ld(0),1/78.84375))*0+pow(max(ld(1)-0.8359375,0)/(18.8515625-18.6875*ld(1)),1/0.1593017578125)*10000/203',
    number: 'pow(ld(0),1/2.4)',
  },
}

/** The wide primaries as mixtures of the usual ones. */
const PRIMARIES = '1.6605:-0.5876:-0.0728:0:-0.1246:1.1329:-0.0083:0:-0.0182:-0.1006:1.1187'
const KNEE = 'if(lt(ld(1),0.9),ld(1),1-0.1*exp((0.9-ld(1))/0.1))' // what is brighter than white fades into it

const each = (expression: string) => `lutrgb=${['r', 'g', 'b'].map(part => `${part}='${expression}'`).join(':')}`

/** Brings HDR into usual colours; nothing for a picture that has them. */
export function usualColours({ color_transfer = '' }: Coding): string[] {
  const curve = CURVES[color_transfer]
  if (!curve) return []
  return [
    'scale=in_color_matrix=bt2020:in_range=tv:out_range=pc',
    'format=gbrp16',
    each(`st(0,val/maxval)*0+maxval*min(1,(${curve.light})/${ROOM})`),
    `colorchannelmixer=${PRIMARIES}`,
    each(`st(0,${ROOM}*val/maxval)*0+st(1,${curve.number})*0+maxval*${KNEE}`),
    'scale=out_color_matrix=bt709:out_range=tv',
    'format=yuv420p',
    'setparams=range=tv:color_primaries=bt709:color_trc=bt709:colorspace=bt709',
  ]
}

/** Pixels as wide as they are high. */
export const SQUARE = 'scale=iw*sar:ih,setsar=1'

/** How wide a pixel is against its height. */
export function pixelWidth({ sample_aspect_ratio = '' }: Coding): number {
  const [across, down] = sample_aspect_ratio.split(':').map(Number)
  return across && down ? across / down : 1
}

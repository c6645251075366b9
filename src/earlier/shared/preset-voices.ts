// The voices that the speech service knows by an id of its own. The ids are the service's and stay as they are; only the
// names are shown.

export interface PresetVoice {
  /**
   * Must match the service's spelling exactly, including hyphens, ampersands and brackets.
   */
  id: string
  name: string
  locale: 'zh-CN'
}

/**
 * Keys are ids, values the names shown. The order written here is the order of presetVoices; an id
 * made only of digits would break that, since JavaScript puts such keys first.
 */
const NAMES: Record<string, string> = {
  '10-Year-Old_Girl_Voice': '10岁女孩音色',
  Bai_Xiaochun: '白小纯',
  Yandere_Female_Villain_Voice: '病娇反派女声',
  Adult_Male_Voice: '成年男声',
  Magnetic_Male_Voice: '磁性男声',
  SpongeBob: '海绵宝宝',
  Hu_Tao: '胡桃',
  Military_Male_Voice: '军士男声',
  Ruffian_Male_Voice: '流氓地痞音',
  Male_Weathered_Hoarse_Voice: '男沧桑沙哑音',
  'Male_Deep_&_Resonant_Voice': '男低沉厚重音',
  Male_Stern_Serious_Bass_Voice: '男古板严肃低音',
  Male_Rich_Deep_Voice: '男浑厚低沉音',
  Male_Extremely_Deep_Hoarse_Voice: '男极低沉沙哑音',
  Male_Narrator: '播报男声',
  Young_Male_Voice: '男青年音',
  'Young_Male_Honest_&_Refreshing_Voice': '青年男声',
  'Male_Cool_&_Distant_Voice': '男清冷音',
  Male_Documentary_Narrator_Voice: '男专题纪录旁白音',
  Male_Professional_Announcer_Voice: '男专业播报音',
  'Female_Low-Pitched_Serious_Voice': '女低音严肃',
  Female_Vicious_Villain_Voice: '女恶毒反派音',
  Female_Villain_Voice: '青年女声',
  Older_Female_Voice: '女年上音',
  Female_Narrator: '女旁白',
  'Soft_&_Cute_Girl_Voice': '女软萌音',
  Female_Lively_Voice: '女声活泼音',
  'Female_Cool_&_Distant_Voice': '女声清冷',
  'Female_Cool_&_Distant_Voice_(2)': '女声清冷 (2)',
  'Gentle_&_Virtuous_Female_Voice': '温柔女声',
  'Soft_&_Gentle_Female_Voice': '女温软柔和质感',
  Female_System_Voice: '女系统音',
  Little_Girl_Voice: '女小女孩音',
  'Mature_Big-Sister_Voice': '御姐女声',
  Eunuch_Voice: '太监公公音色',
  Eunuch_Voice_2: '太监公公音色2',
  Eunuch_Voice_3: '太监公公音色3',
  Eunuch_Voice_4: '太监公公音色4',
  Sweet_Girl_Voice: '少女声',
  Wang_Ye: '王也',
  Xia_Ren: '虾仁',
  Little_Boy_Voice: '小男童声',
  'Middle-aged_Male_Vendor_Voice': '中年男叫卖声',
  'Middle-aged_Farmer_Male_Bass_Voice': '中老年农民男低音',
}

/**
 * Built once when the module loads, with the same locale for each entry.
 */
export const presetVoices: readonly PresetVoice[] = Object.entries(NAMES).map(([id, name]) => ({
  id,
  name,
  locale: 'zh-CN',
}))

/**
 * Each id here must also be a key of NAMES. Moving an entry changes the order that users see.
 */
const OFFERED = [
  'Magnetic_Male_Voice',
  'SpongeBob',
  'Young_Male_Honest_&_Refreshing_Voice',
  'Male_Narrator',
  'Female_Villain_Voice',
  'Mature_Big-Sister_Voice',
  'Sweet_Girl_Voice',
  'Gentle_&_Virtuous_Female_Voice',
]

/** The few that users are offered, in their order. */
export const presets: readonly PresetVoice[] = OFFERED.map(id => {
  const voice = presetVoices.find(known => known.id === id)
  // This runs while the module loads, so a misspelt id stops whatever imports it at once, instead
  // of quietly shortening the list.
  if (!voice) throw new Error('内置音色配置缺失')
  // A copy, so that changing an offered entry leaves its counterpart in presetVoices as it was.
  return { ...voice }
})

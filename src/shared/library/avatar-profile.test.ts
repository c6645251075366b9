import assert from 'node:assert/strict'
import { test } from 'node:test'
import { applyAvatarField, defaultPerson, normalizePerson, profileFields, validateNarration } from './avatar-profile.ts'

test('a person is complete, or the first field to correct is named', () => {
  const person = defaultPerson()
  assert.deepEqual(
    Object.keys(person),
    profileFields.map(({ key }) => key),
  )
  assert.deepEqual([person.clothing, person.age_range, person.description], ['米白衬衫与鼠尾草绿针织外套', '26-30', ''])
  assert.deepEqual(normalizePerson({ ...person, hairstyle: ' 短发 ', extra: 1 }), { ...person, hairstyle: '短发' })
  for (const [input, message] of [
    [[], '人物设定无效'],
    [{ ...person, gender: 'female' }, '请完善性别'],
    [{ ...person, hairstyle: ' ', scene: '' }, '请完善发型'],
    [{ ...person, nationality: '国'.repeat(61) }, '请完善国别／地区'],
  ] as const)
    assert.throws(() => normalizePerson(input), { message })
})

test('a clip holds so many characters, white space aside', () => {
  assert.equal(validateNarration(` ${'字 '.repeat(20)}`, 5).length, 39)
  assert.throws(() => validateNarration('字'.repeat(41), 10), { message: '10秒旁白最多40字，请缩短旁白或增加时长' })
  assert.throws(() => validateNarration('hello', 10), { message: '请填写中文口播旁白' })
  assert.throws(() => validateNarration('字', 7), { message: '请选择5秒、10秒或15秒' })
})

test('a choice in the form is stored as the service takes it', () => {
  assert.deepEqual(applyAvatarField({ name: '小满' }, 'duration', '15'), { name: '小满', duration: 15 })
  assert.throws(() => applyAvatarField({}, 'duration', '20'), { message: '请选择视频时长' })
  assert.throws(() => applyAvatarField({}, 'resolution', '768p'), { message: '请选择视频清晰度' })
})

/** Dialogues of several voices: their script, speech, mix and storage. */
export const DIALOGUES_ENGLISH: Readonly<Record<string, string>> = {
  '补生成选区或原音频大小超出范围。':
    'The stretch must be at least a tenth of a second long and lie within a recording of at most 4 minutes.',
  使用已连线的参考音频: 'The connected recording',
  模型默认音色: 'The model’s own voice',
  '无法读取生成音频的时长。': 'The length of the new recording can’t be read.',
  '项目音频格式或大小超出配音工作区支持范围。': 'This sound is larger than 11 MB, or of an unknown kind.',
  '无法读取项目音频的时长。': 'The length of this sound can’t be read.',
  '当前环境无法保存配音片段。': 'Spoken lines can’t be kept here.',
  配音片段: 'Spoken line',
  '项目尚未确认保存配音片段。': 'The line was spoken, but the project has not stored it yet.',
  '当前环境无法导入头像。': 'Pictures can’t be added here.',
  '部分已保存的配音未能读回。': 'Some spoken lines could not be read.',
  '无法读回此前的分句录音。原成品仍保留。':
    'The single lines could not be read. The finished dialogue is still there.',
  多人配音: 'Dialogue',
  多人配音草稿: 'Dialogue',
  '多人配音正在处理音频，请完成后再保存。': 'The dialogue is being spoken. Wait until it is done.',
  保存多人配音草稿: 'Save the dialogue',
  保存多人配音分组: 'Save the dialogue as a group',
};

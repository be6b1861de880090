/** Dialogues of several voices: their script, speech, mix and storage. */
export const DIALOGUES_ENGLISH: Readonly<Record<string, string>> = {
  '请先选择可用的本地语音模型。': 'Choose a speech model of this machine that is ready.',
  '剧本、角色或轨道数据无效。': 'The script, its roles or its tracks are damaged.',
  '请选择至少一条台词，每条台词只能选择一次。': 'Choose at least one line, and each line only once.',
  '角色或台词标识重复。': 'Two roles or two lines have the same identity.',
  '选中的台词已删除。': 'A chosen line was deleted.',
  '补生成选区或原音频大小超出范围。':
    'The stretch must be at least a tenth of a second long and lie within a recording of at most 4 minutes.',
  '原音频的声道数超出补生成范围。': 'A recording with more than 8 channels can’t be repaired.',
  '当前环境无法生成配音。': 'Dialogues can’t be spoken here.',
  使用已连线的参考音频: 'The connected recording',
  模型默认音色: 'The model’s own voice',
  '无法读取生成音频的时长。': 'The length of the new recording can’t be read.',
  '配音成品过长，请分场写入。': 'The dialogue is longer than 4 minutes. Split it into scenes.',
  '有一条台词的音频为空，请单独重做。': 'The recording of one line is empty. Speak that line again.',
  '没有可合成的配音。': 'There is nothing to hear yet.',
  '找不到可回读的配音素材。': 'The finished dialogue isn’t there any more.',
  '配音成品超出可回读范围。': 'The finished dialogue is too large to be opened.',
};

/** The user's own models at work on sounds and films, as the panel of tasks names them and what they are at. */
export const LOCAL_MEDIA_ENGLISH: Readonly<Record<string, string>> = {
  语音识别: 'Speech to text',
  字幕语音识别: 'Subtitles from speech',
  音频分离: 'Voice and music apart',
  准备参考音色: 'Words of a reference voice',
  准备语音识别: 'Getting ready to listen',
  准备识别音频: 'Preparing the sound',
  检查语音识别环境: 'Checking the recogniser',
  启动语音识别进程: 'Starting the recogniser',
  加载识别模型: 'Loading the recogniser',
  语音识别中: 'Listening',
  读取语音识别结果: 'Reading what was heard',
  整理字幕结果: 'Writing the subtitles',
  保存识别结果: 'Saving the words',
  识别结果已保存: 'Saved',
};

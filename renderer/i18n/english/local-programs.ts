/** What voices, listeners and film tools of this machine say of themselves. */
export const LOCAL_PROGRAMS_ENGLISH: Readonly<Record<string, string>> = {
  '未在已登记的模型目录或音色库目录中找到 RVC 运行时。请添加包含 RVC 一键包的音色目录。':
    'RVC is in none of your model folders. Add the folder that holds it.',
  '当前安装包缺少 RVC 换声执行文件，需要修复安装包。': 'Fabrio’s own program for RVC is missing.',
  'RVC 运行时目录中缺少 ffmpeg.exe，请补齐原一键包的音频工具。':
    'ffmpeg.exe is missing in the folder of RVC.',
  'RVC 已找到，但 Python 依赖检查未通过，请检查该运行时的依赖。':
    'RVC is there, but its Python lacks packages.',
  '所选权重不在已登记的模型或音色目录中，请通过音色库重新登记该权重或目录。':
    'This voice is in none of your model folders. Add its folder again.',
  'RVC 换声检查未通过，请检查已配置的运行时与依赖。': 'RVC did not start. Check its folder and its packages.',
  'CosyVoice 运行配置无法读取，请在模型设置中修复原模型 JSON。':
    'The settings of CosyVoice can’t be read. Mend them in the model settings.',
  '所选 CosyVoice 运行目录或 Python 不可用，请在模型设置中核对实际路径。':
    'The folder of CosyVoice or its Python is not there. Check both in the model settings.',
  '所选 CosyVoice 运行目录缺少本地模型文件，请检查实际模型目录。': 'The folder of CosyVoice holds no model.',
  '所选 CosyVoice 目录中的本地模型或运行文件不完整，请检查实际目录。':
    'Files are missing in the folder of CosyVoice.',
  '无法读取所选 CosyVoice 环境的模型信息，请核对运行目录和 Python。':
    'CosyVoice doesn’t say what it can do. Check its folder and its Python.',
  '当前 CosyVoice 服务使用其他运行配置。所选配置已保留，本次不会借用旧环境执行。':
    'CosyVoice is running with other settings. Yours are kept: end it, and it starts with them.',
  '当前 CosyVoice 服务未报告运行环境身份，无法确认所选配置是否生效。':
    'CosyVoice doesn’t say with which settings it runs.',
  'CosyVoice 音色目录不可用。请确认所选模型服务和音色已配置；当前不能确认可用音色。':
    'CosyVoice isn’t set up. Add the folder that holds it in the settings.',
  '当前不能确认模型音色。可以手动确认它实际支持的音色；生成前仍须连接并验证模型服务。':
    'The voices of this model aren’t known now. You can name one that it has.',
  '该模型没有声明可查询的音色列表。请填写它实际支持的音色；执行时仍会验证模型能力。':
    'This model doesn’t list its voices. Name one that it has.',
  '无法读取该模型的音色列表。请填写它实际支持的音色；执行时仍会验证模型能力。':
    'The voices of this model can’t be read. Name one that it has.',
  '此模型用于音乐生成，无需选择配音音色；执行前仍须验证模型、工作流或服务配置。':
    'This model makes music. It needs no voice.',
  '使用原音频转换声线；需填写当前服务支持的音色并配置服务。':
    'This model gives a sound another voice. Name one that it has.',
  '请填写此平台账户可用的 Voice ID；此处不创建或克隆音色。': 'Enter the ID of a voice of your account.',
  '已读取平台协议；账户权限与实际音频效果在执行时确认。':
    'Whether your account may use this shows when you generate.',
  'RVC 使用已有音频和所选音色权重换声，不提供文字转语音。':
    'RVC gives a sound another voice. It doesn’t speak texts.',
  '已安装本地运行时；生成时启动并检验实际模型，可选择参考录音，服务尚未运行。':
    'Installed. It starts when you generate.',
  '加载 CosyVoice 模型': 'Loading the voice',
  'CosyVoice 合成与解码': 'Speaking',
};

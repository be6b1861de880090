/** Saved web pages on the canvas, and what their frames report. */
export const WEB_PAGES_ENGLISH: Readonly<Record<string, string>> = {
  网页: 'Web page',
  网页节点: 'Web page',
  网页素材: 'From a web page',
  录制: 'Recording',
  '画面录制（无音轨）': 'Recording without sound',
  '正在读取网页…': 'Reading the page…',
  重新加载: 'Reload',
  稍后: 'Later',
  '重新加载 Fabrio？': 'Reload Fabrio?',
  'Fabrio 可能已更新，重新加载后才能打开这一部分。已保存的内容不受影响。':
    'Fabrio may have been updated: this part opens once it is reloaded. Your saved work is safe.',
  重新加载网页: 'Load the page again',
  '网页来自 Agent 或他人。运行前，它是静止的，也不会联网。':
    'From the agent or others. Until you run it, it stands still and loads nothing from the web.',
  运行网页: 'Run the page',
  '让网页联网？': 'May this page go online?',
  '网页来自 Agent 或他人。在浏览器中打开后，它会联网，可能把其中的内容告诉别人。':
    'It comes from the agent or others. Opened in a browser it goes online, and could tell others what stands in it.',
  'Agent 写的 PDF，点按可能打开外部网址，暂不响应操作。':
    'This PDF was written by the agent. A press in it could open an address, so none counts yet.',
  允许操作: 'Let it respond',
  网页模式: 'What to do with the page',
  浏览: 'Browse',
  调整: 'Adjust',
  提取: 'Take out',
  撤销调整: 'Undo the adjustment',
  重做调整: 'Redo the adjustment',
  还原样式: 'Back to how it was',
  录制画面: 'Record',
  停止录制: 'Stop recording',
  宽: 'Width',
  高: 'Height',
  不透明度: 'Opacity',
  '创建文本节点？': 'Put this text on the canvas?',
  '创建图片节点？': 'Put this picture on the canvas?',
  '创建视频节点？': 'Put this video on the canvas?',
  '创建音频节点？': 'Put this sound on the canvas?',
  取消提取: 'Take nothing out',
  所选文字预览: 'The text you marked',
  '正在创建…': 'Making it…',
  确认创建并连线: 'Make it and link it',

  '项目正在准备，请稍后重试。': 'The project is still opening. Try again in a moment.',
  '画布编辑已锁定，请解锁后再调整或提取。':
    'The canvas is locked. Unlock it to adjust the page or take something out.',
  '网页或项目刚刚发生变化，请重新选择后再确认。':
    'The page or the project has just changed. Select again, then confirm.',
  '请输入有效的网页地址，例如 example.com 或 https://example.com/article。':
    'Enter the address of a page, such as example.com or https://example.com/article.',
  '网页地址无法安全访问。请检查代理的虚拟 DNS 设置，或上传 HTML 文件。':
    'This address can’t be reached safely. Check the virtual DNS of your proxy, or upload an HTML file.',
  '无法解析网页地址，请检查网络连接后重试。':
    'The address was not found. Check your connection and try again.',
  '网站限制了直接读取。请在浏览器打开该网页，或上传已保存的 HTML 文件。':
    'This site doesn’t let others read it directly. Open the page in your browser, or upload a saved HTML file.',
  '网站暂时无法读取，请检查地址后重试，或上传 HTML 文件。':
    'The site can’t be read now. Check the address and try again, or upload an HTML file.',
  '该地址返回的不是网页，请输入网页地址，或上传 HTML 文件。':
    'There is no web page at this address. Enter another one, or upload an HTML file.',
  '网页连接失败，请检查网络或代理后重试。':
    'No connection to the site. Check your network or proxy and try again.',
  '网页内容无效或超过大小限制，请选择较小的 HTML 文件。':
    'The page is damaged or too large. Choose a smaller HTML file.',
  '所选元素没有可读取的媒体文件，未创建节点。':
    'What you picked has no media that can be read. No card was made.',
  '网页源文件暂时无法读取，请重新加载或重新导入。':
    'The page’s file can’t be read now. Load it again or import it again.',
  '读取网页超时，请重试。': 'Reading the page took too long. Try again.',
  '所选内容已失效或暂时无法读取，请重新选择。':
    'What you picked is no longer there or can’t be read now. Pick it again.',
  '操作未完成，请重新加载网页后再试。': 'That did not work. Load the page again and retry.',

  '网页占用过多资源，已停止运行。': 'The page kept the workspace too busy and was stopped.',
  '你在别处输入时，网页抢占了键盘，已停止运行。':
    'The page took the keyboard while you were writing elsewhere, and was stopped.',
  '网页内容过大，调整结果未保存。': 'The page is too large: the adjustment is not saved.',
  '所选文字超过 12,000 字，请缩小选择范围。': 'More than 12,000 characters are marked. Mark less.',
  '这个媒体元素还没有可导入的地址。': 'This medium has no address to import from yet.',
  '素材地址无效，未提取。': 'The medium’s address is not valid. Nothing was taken out.',
  '此素材使用临时地址，请先另存文件再导入。':
    'This medium has a temporary address. Save it as a file first, then import that.',
  '仅支持公开网页地址或页面内嵌媒体。': 'Only public addresses and media within the page can be taken.',
  '内嵌素材过大，请先另存文件再导入。':
    'This medium is too large within the page. Save it as a file first, then import that.',
  '内嵌素材类型与所选元素不一致。': 'The medium is of another kind than what you picked.',
  '视频画面尚未就绪，无法截帧。': 'The video shows no picture yet.',
  '截帧结果过大，请降低网页画面尺寸后重试。':
    'The picture is too large. Make the element smaller and try again.',
  '网页画面受到跨域限制或无法读取，未生成截帧。': 'The picture belongs to another site or can’t be read.',
  '所选元素没有可见画面，未生成截帧。': 'What you picked shows nothing.',
  '所选元素内容过多，请选择较小的部分。': 'What you picked holds too much. Pick a smaller part.',
  '这个浏览器或所选元素不支持画面录制。': 'This can’t be recorded here.',
  '画面尺寸为空或过大，请降低网页画面尺寸后再录制。':
    'The picture is empty or too large. Make it smaller, then record.',
  '当前浏览器无法读取所选画面。': 'This browser can’t read the picture.',
  '所选视频还没有可录制的画面。': 'The video has no picture to record yet.',
  '这个浏览器没有可用的 WebM 录制编码。': 'This browser can’t record WebM.',
  '网页录制失败，没有生成视频素材。': 'The recording failed. No video was made.',
  '录制结果为空或超过大小限制，请缩短录制时间。':
    'The recording is empty or too large. Record for a shorter time.',
  '录制结果无法读取，未生成视频素材。': 'The recording can’t be read. No video was made.',
  '录制结果过大，未生成视频素材。': 'The recording is too large. No video was made.',
  '网页画面无法读取，录制已取消。': 'The picture can no longer be read. The recording was cancelled.',
  '无法开始录制，网页可能限制了画面捕获。': 'The recording could not start. The page may not allow it.',
  '所选部分的图片无法读取，未生成图像。': 'A picture in this part can’t be read, so none was taken of it.',
  '这部分由网页的脚本生成，无法保存对它的调整。':
    'The page’s script makes this part: its adjustment can’t be kept.',
  '调整参数无效，未修改网页。': 'These values are not valid. The page stays as it is.',
  '宽高、旋转或透明度超出可用范围。': 'Size, rotation or opacity is out of range.',
  '录制中，最长 10 秒。': 'Recording, for at most 10 seconds.',
  '录制中，最长 10 秒，仅画面、无音轨。': 'Recording the picture without sound, for at most 10 seconds.',
  '录制已取消。': 'The recording was cancelled.',
  '录制已停止。': 'The recording has stopped.',
  '录制已停止，仅画面、无音轨。': 'The recording has stopped. It has no sound.',
};

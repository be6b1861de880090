// ffmpeg takes a picture whose path has "%d" in it for a numbered series, and looks for others than the one that is meant.
const MAY_NAME_SERIES = /%(?:\d*d|[*?[\]{}])/;

/** The name by which ffmpeg and ffprobe read this one file. */
export const singleFile = (path: string): string =>
  MAY_NAME_SERIES.test(path) && !path.includes('|') ? `concat:${path}|` : path;

/**
 * All that holds its pictures, sounds and words itself, as ffmpeg calls it. It follows others to any file of this machine, runs what
 * stands in them, or makes tones of them without an end.
 */
const FORMATS = [
  'mov,matroska,avi,asf,flv,mpeg,mpegts,mpegvideo,m4v,h264,hevc,vvc,vc1,ogg,mxf,mxg,gxf,dv,rm,nut,nsv',
  'wtv,ivf,obu,av1,h261,h263,dirac,yuv4mpegpipe,swf,film_cpk,roq,bink,smk,mjpeg,mjpeg_2000,gif,apng',
  'webp_anim,flic,dnxhd,amv,wav,w64,aiff,caf,au,mp3,aac,ac3,eac3,ac4,flac,amr,amrnb,amrwb,ape,tak,tta',
  'wv,mpc,mpc8,dts,dtshd,truehd,mlp,oma,dsf,iff,voc,loas,gsm,sox,avr,image2,ico,fits,xbin,jpeg_pipe',
  'png_pipe,webp_pipe,bmp_pipe,gif_pipe,tiff_pipe,psd_pipe,exr_pipe,dpx_pipe,hdr_pipe,j2k_pipe',
  'jpegls_pipe,jpegxl_pipe,jpegxl_anim,qoi_pipe,dds_pipe,pam_pipe,pbm_pipe,pgm_pipe,pgmyuv_pipe',
  'ppm_pipe,pfm_pipe,phm_pipe,pcx_pipe,sgi_pipe,sunrast_pipe,svg_pipe,xbm_pipe,xpm_pipe,xwd_pipe',
  'cri_pipe,gem_pipe,pictor_pipe,photocd_pipe,srt,ass,webvtt,subviewer,subviewer1,microdvd,sami,stl,lrc',
  'sup,vobsub,mpsub,jacosub',
];

/** Before each file that a user, or somebody else, has brought. */
export const ONLY_MEDIA: readonly string[] = ['-format_whitelist', FORMATS.join(',')];

/** Whoever means something else says so with "-f". */
export function withSingleFiles(args: readonly string[]): string[] {
  let isNamed = false;
  return args.flatMap((argument, index) => {
    if (argument === '-f') isNamed = true;
    if (argument === '-i') return isNamed ? argument : [...ONLY_MEDIA, argument];
    if (args[index - 1] !== '-i') return argument;
    const file = isNamed ? argument : singleFile(argument);
    isNamed = false;
    return file;
  });
}

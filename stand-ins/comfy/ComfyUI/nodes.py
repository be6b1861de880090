"""
The core nodes that this ComfyUI knows. A model is its name, a latent the size and seed of a picture, a picture its PNG
bytes, a sound its FLAC. To add a node, describe it as the others are: its inputs, what it gives, and what it does.
"""
import json
import os
import zlib

import folder_paths
import pictures
import sounds
from behaviour import BEHAVIOUR, load_a_model, take_a_step

NODES = {}


class OutOfMemoryError(Exception):
    """As PyTorch has it."""


def node(category, required, gives=(), optional=None, saves=False, judges=None, pack=None):
    """
    `required` and `optional` name the inputs with their types, in the form in which ComfyUI tells of them. An input that a
    node `judges` may have other values than those of its list. Nodes of a `pack` don't come with ComfyUI.
    """

    def declare(run):
        NODES[run.__name__] = {
            "run": run,
            "required": required,
            "optional": optional or {},
            "gives": gives,
            "category": category,
            "saves": saves,
            "judges": judges or {},
            "module": f"custom_nodes.{pack}" if pack else "nodes",
        }
        return run

    return declare


def inputs_of(kind):
    """Lists of files are read anew each time."""
    found = {}
    for group in ("required", "optional"):
        fields = NODES[kind][group]
        found[group] = {name: [field[0]() if callable(field[0]) else field[0], *field[1:]] for name, field in fields.items()}
    return found


def describe(kind):
    known = NODES[kind]
    inputs = inputs_of(kind)
    return {
        "input": inputs,
        "input_order": {group: list(fields) for group, fields in inputs.items()},
        "output": list(known["gives"]),
        "output_is_list": [False] * len(known["gives"]),
        "output_name": list(known["gives"]),
        "name": kind,
        "display_name": kind,
        "description": "",
        "python_module": known["module"],
        "category": known["category"],
        "output_node": known["saves"],
    }


def whole(default, low, high, step=1):
    return ["INT", {"default": default, "min": low, "max": high, "step": step}]


def fraction(default, low, high):
    return ["FLOAT", {"default": default, "min": low, "max": high, "step": 0.01}]


SAMPLERS = (
    "euler euler_cfg_pp euler_ancestral euler_ancestral_cfg_pp heun heunpp2 dpm_2 dpm_2_ancestral lms dpm_fast dpm_adaptive "
    "dpmpp_2s_ancestral dpmpp_2s_ancestral_cfg_pp dpmpp_sde dpmpp_sde_gpu dpmpp_2m dpmpp_2m_cfg_pp dpmpp_2m_sde "
    "dpmpp_2m_sde_gpu dpmpp_3m_sde dpmpp_3m_sde_gpu ddpm lcm ipndm ipndm_v deis res_multistep res_multistep_cfg_pp "
    "res_multistep_ancestral res_multistep_ancestral_cfg_pp gradient_estimation ddim uni_pc uni_pc_bh2"
).split()
SCHEDULERS = "simple sgm_uniform karras exponential ddim_uniform beta normal linear_quadratic kl_optimal".split()
SIDE = whole(512, 16, 16384, 8)
SEED = whole(0, 0, 2**64 - 1)


@node("loaders", {"ckpt_name": [lambda: folder_paths.models("checkpoints")]}, ("MODEL", "CLIP", "VAE"))
def CheckpointLoaderSimple(run, ckpt_name):
    load_a_model()
    return ckpt_name, ckpt_name, ckpt_name


@node(
    "loaders",
    {
        "model": ["MODEL"],
        "clip": ["CLIP"],
        "lora_name": [lambda: folder_paths.models("loras")],
        "strength_model": fraction(1.0, -100.0, 100.0),
        "strength_clip": fraction(1.0, -100.0, 100.0),
    },
    ("MODEL", "CLIP"),
)
def LoraLoader(run, model, clip, lora_name, strength_model, strength_clip):
    return f"{model}+{lora_name}", clip


@node(
    "loaders",
    {
        "clip_name": [lambda: folder_paths.models("text_encoders")],
        "type": [["stable_diffusion", "stable_audio", "wan"]],
    },
    ("CLIP",),
    optional={"device": [["default", "cpu"]]},
)
def CLIPLoader(run, clip_name, type, device="default"):
    return (clip_name,)


@node(
    "loaders",
    {"unet_name": [lambda: folder_paths.models("diffusion_models")], "weight_dtype": [["default", "fp8_e4m3fn"]]},
    ("MODEL",),
)
def UNETLoader(run, unet_name, weight_dtype):
    return (unet_name,)


@node("loaders", {"vae_name": [lambda: folder_paths.models("vae")]}, ("VAE",))
def VAELoader(run, vae_name):
    return (vae_name,)


@node("sampling", {"model": ["MODEL"], "shift": fraction(3.0, 0.0, 100.0)}, ("MODEL",))
def ModelSamplingSD3(run, model, shift):
    return (model,)


@node("conditioning", {"text": ["STRING", {"multiline": True}], "clip": ["CLIP"]}, ("CONDITIONING",))
def CLIPTextEncode(run, text, clip):
    return (text,)


@node("latent", {"width": SIDE, "height": SIDE, "batch_size": whole(1, 1, 4096)}, ("LATENT",))
def EmptyLatentImage(run, width, height, batch_size):
    return ({"width": width, "height": height, "count": batch_size, "seed": 0},)


@node(
    "latent",
    {"vae": ["VAE"], "width": SIDE, "height": SIDE, "length": whole(49, 1, 16384, 4), "batch_size": whole(1, 1, 4096)},
    ("LATENT",),
    optional={"start_image": ["IMAGE"]},
)
def Wan22ImageToVideoLatent(run, vae, width, height, length, batch_size, start_image=None):
    """An eighth of the frames shows as much."""
    return ({"width": width, "height": height, "count": max(1, length // 8), "seed": 0},)


@node(
    "latent",
    {"samples": ["LATENT"], "upscale_method": [["nearest-exact", "bilinear"]], "scale_by": fraction(1.5, 0.01, 8.0)},
    ("LATENT",),
)
def LatentUpscaleBy(run, samples, upscale_method, scale_by):
    return ({**samples, **{side: round(samples[side] * scale_by) for side in ("width", "height")}},)


@node("latent", {"pixels": ["IMAGE"], "vae": ["VAE"]}, ("LATENT",))
def VAEEncode(run, pixels, vae):
    width, height = pictures.size(pixels[0])
    return ({"width": width, "height": height, "count": len(pixels), "seed": zlib.crc32(pixels[0])},)


@node(
    "sampling",
    {
        "model": ["MODEL"],
        "seed": SEED,
        "steps": whole(20, 1, 10000),
        "cfg": fraction(8.0, 0.0, 100.0),
        "sampler_name": [SAMPLERS],
        "scheduler": [SCHEDULERS],
        "positive": ["CONDITIONING"],
        "negative": ["CONDITIONING"],
        "latent_image": ["LATENT"],
        "denoise": fraction(1.0, 0.0, 1.0),
    },
    ("LATENT",),
)
def KSampler(run, model, seed, steps, cfg, sampler_name, scheduler, positive, negative, latent_image, denoise):
    if BEHAVIOUR["outOfMemory"]:
        raise OutOfMemoryError("Allocation on device would exceed allowed memory. (out of memory)")
    for step in range(steps):
        run.wait_while_held(step, steps)
        take_a_step()
        run.progress(step + 1, steps, latent_image)
    return ({**latent_image, "seed": zlib.crc32(f"{seed} {model} {positive}".encode()) ^ latent_image["seed"]},)


@node("latent", {"samples": ["LATENT"], "mask": ["MASK"]}, ("LATENT",))
def SetLatentNoiseMask(run, samples, mask):
    return (samples,)


@node("sampling", {"noise_seed": SEED}, ("NOISE",))
def RandomNoise(run, noise_seed):
    return (noise_seed,)


@node("sampling", {"model": ["MODEL"], "conditioning": ["CONDITIONING"]}, ("GUIDER",))
def BasicGuider(run, model, conditioning):
    return (f"{model} {conditioning}",)


@node(
    "sampling",
    {"noise": ["NOISE"], "guider": ["GUIDER"], "latent_image": ["LATENT"]},
    ("LATENT", "LATENT"),
)
def SamplerCustomAdvanced(run, noise, guider, latent_image):
    """Paints everything over in one colour, so that whatever is taken from it shows."""
    take_a_step()
    painted = {**latent_image, "colour": (255, 0, 0)}
    return painted, painted


@node("latent", {"samples": ["LATENT"], "vae": ["VAE"]}, ("IMAGE",))
def VAEDecode(run, samples, vae):
    if "colour" in samples:
        return ([pictures.plain(samples["width"], samples["height"], samples["colour"])] * samples["count"],)
    return ([pictures.gradient(samples["width"], samples["height"], samples["seed"] + n) for n in range(samples["count"])],)


def uploads():
    """Not those in a subfolder."""
    root = folder_paths.folder("input")
    return sorted(name for name in os.listdir(root) if os.path.isfile(os.path.join(root, name)))


def missing(kind):
    def complaint(name):
        path = folder_paths.annotated(str(name))
        return None if path and os.path.isfile(path) else f"Invalid {kind} file: {name}"

    return complaint


@node("image", {"image": [uploads, {"image_upload": True}]}, ("IMAGE", "MASK"), judges={"image": missing("image")})
def LoadImage(run, image):
    picture = pictures.read(folder_paths.annotated(image))
    return [picture], [picture]


@node(
    "image",
    {"image": ["IMAGE"], "upscale_method": [["lanczos", "area"]], "largest_size": whole(512, 0, 16384)},
    ("IMAGE",),
)
def ImageScaleToMaxDimension(run, image, upscale_method, largest_size):
    scaled = []
    for picture in image:
        sides = pictures.size(picture)
        width, height = (max(1, round(side * largest_size / max(sides))) for side in sides)
        scaled.append(pictures.gradient(width, height, zlib.crc32(picture)))
    return (scaled,)


@node(
    "image",
    {
        "image": ["IMAGE"],
        "upscale_method": [["lanczos", "bilinear"]],
        "width": whole(512, 0, 16384),
        "height": whole(512, 0, 16384),
        "crop": [["disabled", "center"]],
    },
    ("IMAGE",),
)
def ImageScale(run, image, upscale_method, width, height, crop):
    return ([pictures.gradient(width, height, zlib.crc32(picture)) for picture in image],)


@node("conditioning", {"conditioning": ["CONDITIONING"]}, ("CONDITIONING",), optional={"latent": ["LATENT"]})
def ReferenceLatent(run, conditioning, latent=None):
    return (conditioning,)


@node(
    "image",
    {
        "image1": ["IMAGE"],
        "direction": [["right", "down", "left", "up"]],
        "match_image_size": ["BOOLEAN", {"default": True}],
        "spacing_width": whole(0, 0, 1024, 2),
    },
    ("IMAGE",),
    optional={"image2": ["IMAGE"]},
)
def ImageStitch(run, image1, direction, match_image_size, spacing_width, image2=None):
    """Only the size tells that there were two."""
    if image2 is None:
        return (image1,)
    sides = zip(pictures.size(image1[0]), pictures.size(image2[0]))
    is_beside = direction in ("right", "left")
    width, height = (sum(pair) if (at == 0) == is_beside else max(pair) for at, pair in enumerate(sides))
    return ([pictures.gradient(width, height, zlib.crc32(image1[0] + image2[0]))],)


@node("image/batch", {"image1": ["IMAGE"], "image2": ["IMAGE"]}, ("IMAGE",))
def ImageBatch(run, image1, image2):
    return ([*image1, *image2],)


@node("image/batch", {"image": ["IMAGE"], "batch_index": whole(0, 0, 4095), "length": whole(1, 1, 4096)}, ("IMAGE",))
def ImageFromBatch(run, image, batch_index, length):
    first = min(batch_index, len(image) - 1)
    return (image[first : first + length],)


def signed(run, image):
    """A picture tells how it was made."""
    return pictures.with_text(image, "prompt", json.dumps(run.graph))


@node("image", {"images": ["IMAGE"], "filename_prefix": ["STRING", {"default": "ComfyUI"}]}, saves=True)
def SaveImage(run, images, filename_prefix):
    return {"images": [run.save(signed(run, image), "output", filename_prefix, ".png") for image in images]}


@node("image", {"images": ["IMAGE"]}, saves=True)
def PreviewImage(run, images):
    return {"images": [run.save(signed(run, image), "temp", "ComfyUI_temp", ".png") for image in images]}


@node("latent/audio", {"seconds": fraction(47.6, 1.0, 1000.0), "batch_size": whole(1, 1, 4096)}, ("LATENT",))
def EmptyLatentAudio(run, seconds, batch_size):
    return ({"seconds": seconds, "count": batch_size, "seed": 0},)


@node("latent/audio", {"samples": ["LATENT"], "vae": ["VAE"]}, ("AUDIO",))
def VAEDecodeAudio(run, samples, vae):
    return ([sounds.tone(samples["seconds"], samples["seed"] + n) for n in range(samples["count"])],)


@node("audio", {"audio": [uploads, {"audio_upload": True}]}, ("AUDIO",), judges={"audio": missing("audio")})
def LoadAudio(run, audio):
    with open(folder_paths.annotated(audio), "rb") as sound:
        return ([sound.read()],)


@node("audio/voices", {"text": ["STRING", {"multiline": True}], "voice": ["AUDIO"]}, ("AUDIO",))
def SpeakInVoice(run, text, voice):
    """Each voice has its own tone, and a longer text takes longer."""
    take_a_step()
    return ([sounds.tone(max(1, len(text) // 15), zlib.crc32(voice[0]))],)


@node("audio", {"audio": ["AUDIO"], "filename_prefix": ["STRING", {"default": "audio/ComfyUI"}]}, saves=True)
def SaveAudio(run, audio, filename_prefix):
    return {"audio": [run.save(sound, "output", filename_prefix, ".flac") for sound in audio]}


@node(
    "conditioning/video",
    {
        "clip": ["CLIP"],
        "prompt": ["STRING", {"multiline": True}],
        "width": SIDE,
        "height": SIDE,
        "length": whole(49, 1, 16384),
    },
    ("CONDITIONING", "LATENT"),
)
def OrvexNimbraImageToVideo(run, clip, prompt, width, height, length):
    """Picture and sound come of one latent."""
    latent = {"width": width, "height": height, "count": max(1, length // 8), "seconds": 1, "seed": 0}
    return prompt, latent


@node(
    "video",
    {"images": ["IMAGE"], "fps": fraction(24.0, 1.0, 120.0)},
    ("VIDEO",),
    optional={"audio": ["AUDIO"]},
)
def CreateVideo(run, images, fps, audio=None):
    """Its films are silent."""
    return (pictures.film(images, fps),)


@node(
    "video",
    {
        "video": ["VIDEO"],
        "filename_prefix": ["STRING", {"default": "video/ComfyUI"}],
        "format": [["auto", "mp4"]],
        "codec": [["auto", "h264"]],
    },
    saves=True,
)
def SaveVideo(run, video, filename_prefix, format, codec):
    return {"images": [run.save(video, "output", filename_prefix, ".mp4")], "animated": [True]}


@node("video", {"file": [uploads, {"video_upload": True}]}, ("VIDEO",), judges={"file": missing("video")})
def LoadVideo(run, file):
    with open(folder_paths.annotated(file), "rb") as film:
        return (film.read(),)


@node("video", {"video": ["VIDEO"]}, ("IMAGE", "AUDIO", "FLOAT"))
def GetVideoComponents(run, video):
    return pictures.frames(video), b"", 24.0


@node(
    "video",
    {
        "images": ["IMAGE"],
        "frame_rate": fraction(8.0, 1.0, 120.0),
        "filename_prefix": ["STRING", {"default": "AnimateDiff"}],
        "format": [["video/h264-mp4"]],
    },
    saves=True,
    pack="videohelpersuite",
)
def VHS_VideoCombine(run, images, frame_rate, filename_prefix, format):
    return {"gifs": [run.save(pictures.film(images, frame_rate), "output", filename_prefix, ".mp4")]}

// What PowerShell compiles to ask Windows why it doesn't trust a signature: its own cmdlet tells only that it doesn't.

export const trustSource = `
using System;
using System.Runtime.InteropServices;

public static class FabrioWindowsTrust
{
    [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
    private struct SignedFile
    {
        public uint Size;
        public string Path;
        public IntPtr Handle;
        public IntPtr KnownSubject;
    }

    [StructLayout(LayoutKind.Sequential)]
    private struct Question
    {
        public uint Size;
        public IntPtr PolicyData;
        public IntPtr SubjectData;
        public uint Interface;
        public uint Revocation;
        public uint SubjectKind;
        public IntPtr Subject;
        public uint StateAction;
        public IntPtr State;
        public IntPtr Reference;
        public uint ProviderFlags;
        public uint Context;
        public IntPtr SignatureSettings;
    }

    private const uint NoInterface = 2;
    private const uint SubjectIsFile = 1;
    private const uint Verify = 1;
    private const uint Close = 2;

    [DllImport("wintrust.dll", ExactSpelling = true)]
    private static extern uint WinVerifyTrust(IntPtr window, ref Guid action, ref Question question);

    public static string Status(string path)
    {
        Guid authenticode = new Guid("00AAC56B-CD44-11D0-8CC2-00C04FC295EE");
        SignedFile file = new SignedFile();
        file.Size = (uint)Marshal.SizeOf(typeof(SignedFile));
        file.Path = path;
        IntPtr subject = Marshal.AllocHGlobal(Marshal.SizeOf(typeof(SignedFile)));
        Marshal.StructureToPtr(file, subject, false);
        try
        {
            Question question = new Question();
            question.Size = (uint)Marshal.SizeOf(typeof(Question));
            question.Interface = NoInterface;
            question.SubjectKind = SubjectIsFile;
            question.Subject = subject;
            question.StateAction = Verify;
            uint result = WinVerifyTrust(IntPtr.Zero, ref authenticode, ref question);
            question.StateAction = Close;
            WinVerifyTrust(IntPtr.Zero, ref authenticode, ref question);
            return result.ToString("X8");
        }
        finally
        {
            Marshal.DestroyStructure(subject, typeof(SignedFile));
            Marshal.FreeHGlobal(subject);
        }
    }
}
`;

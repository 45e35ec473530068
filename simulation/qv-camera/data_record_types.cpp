/*
 * Holds the fixed table of camera and behaviour data types and finds an entry by its name. Each
 * entry sorts a type's keys by kind, and DataRecord's constructor takes that entry, splits the key
 * strings at the blanks and makes a field of the matching kind for each word. The table therefore
 * settles which keys a text may set, what kind of value each one takes and which reader may ask
 * for it. Nothing here changes at run time, so the entries can be handed out by reference.
 */
#include <algorithm>
#include <string>

#include "qv-base/fatal.hpp"
#include "qv-camera/data_record.hpp"

namespace qv_camera::data_record {

// Neighbouring string literals are joined with nothing between them, so a key list that runs over
// several lines needs a blank at the end of each line but the last. Without the one after
// "Orientation.qz" in the first entry, the record would get a single key
// "Orientation.qzPosition.x" and lack both real ones. That entry has 10 numbers and 3 flags, so
// its record has 13 fields. A key belongs under one kind only: DataRecord searches its fields in
// the order numbers, integers, flags, texts, lists and stops at the first match. Moving a key to
// another kind means changing the readers that ask for it too.
static constexpr Type types[] = {
    {.name = "FixedToWorldCameraData",
     .numbers = "FieldOfView16To9 FieldOfView4To3 Orientation.qs Orientation.qx Orientation.qy Orientation.qz "
                "Position.x Position.y Position.z Range",
     .flags = "InitFromPreviousCam UseSetOrientation UseSetPosition"},
    {.name = "FixedToSplineCameraData",
     .numbers = "FieldOfView16To9 FieldOfView4To3 OffsetAmount Orientation.qs Orientation.qx Orientation.qy "
                "Orientation.qz PosOnSpline Range TimeToTraverse",
     .integers = "SplineID SubjectID",
     .flags = "Animate Loop RenderSpline UsePosOnSpline UseSubject"},
    {.name = "FixedToSubjectCameraData",
     .numbers = "FieldOfView16To9 FieldOfView4To3 Offset.x Offset.y Offset.z OffsetScale Orientation.qs "
                "Orientation.qx Orientation.qy Orientation.qz Range",
     .integers = "SubjectID",
     .flags = "FixToWorldOnInit IgnoreSubjectOrientation InitFromPreviousCam "
              "JustUseSubjectOrientationAroundYAxis LockUpDirection UseSubjectVelocityForOrientation"},
    {.name = "LookAtBehaviorData",
     .numbers = "Delay HorizontalLimit Offset Transition VerticalLimit",
     .integers = "SubjectID",
     .flags = "EnableLimits"},
    {.name = "DampingBehaviorData",
     .numbers = "FOVTau OrientationTau PosTau",
     .integers = "SubjectID",
     .flags = "FOV InitFromPreviousCam Orientation Pos"},
    {.name = "FollowSplineBehaviorData",
     .numbers = "PosOnSpline PositionAlongSpline_AbscissaMax PositionAlongSpline_OrdinateScale TimeToTraverse",
     .integers = "PositionAlongSpline_NumValues SplineID",
     .flags = "Animate RenderSpline UsePosOnSpline",
     .lists = "PositionAlongSpline"},
    {.name = "NoisePositionBehaviorData",
     .numbers = "Amplitude.x Amplitude.y Amplitude.z Frequency Lacunarity Roughness",
     .integers = "Octaves Seed"},
    {.name = "NoiseRotationBehaviorData",
     .numbers = "Amplitude.x Amplitude.y Amplitude.z Frequency Lacunarity Roughness",
     .integers = "Octaves Seed",
     .flags = "ZoomCorrected"},
    {.name = "LinearMovementBehaviorData",
     .numbers = "Direction.x Direction.y Direction.z MaxDistance Speed",
     .flags = "Relative"},
    {.name = "FreeCameraData",
     .numbers = "DepthOfField FieldOfView16To9 FieldOfView4To3 FocalDistance RotationSpeed "
                "TranslationSpeedMaximum TranslationSpeedStandard"},
    {.name = "ChaseCameraData",
     .numbers = "Amplitude Angle BasicPosition Distance FOV FractionRate FractionRateVsAngle FreeLookFieldOfView "
                "Height HighRevPersistence HighSpeedAmplitude LowRevPersistence MaxRestLength RestLengthFactor "
                "RestLengthToPitch Scale Speed SpeedMPH SpeedToFOVCurve SpeedToRotationalAmplitudeCurve "
                "SpringDampening SpringMaxDisplacement SpringMaxVelocity SpringStrength TimeInAirToRestLength "
                "VerticalFovChangeFractionRate YawChangeRate",
     .flags = "AutoCorrectFov"},
    {.name = "BonnetCameraData",
     .numbers = "Amplitude BasicPosition Distance FOV FreeLookFieldOfView Height HighRevPersistence "
                "HighSpeedAmplitude LowRevPersistence SpeedMPH SpeedToFOVCurve SpeedToRotationalAmplitudeCurve "
                "VerticalFovChangeFractionRate YawChangeRate",
     .flags = "AutoCorrectFov"},
    {.name = "BumperCameraData",
     .numbers = "Amplitude BasicPosition Distance FOV FreeLookFieldOfView Height HighRevPersistence "
                "HighSpeedAmplitude LowRevPersistence SpeedMPH SpeedToFOVCurve SpeedToRotationalAmplitudeCurve "
                "VerticalFovChangeFractionRate",
     .flags = "AutoCorrectFov"},
    {.name = "VelocityBasedCameraData",
     .numbers = "CollisionDistanceOffset CollisionHeightAboveTrack FieldOfView HeightAboveTrack TimeAheadOfCar",
     .integers = "Subject"},
    {.name = "DOFBehaviorData",
     .numbers = "DOFBlendAmount DOFBlurAmount DOFDistance DOFInnerRange DOFOuterRange",
     .integers = "SubjectID",
     .flags = "DOFEnabled UseSubjectForDistance Visualise"},
    {.name = "DOFLinearBehaviorData",
     .numbers = "DOFBlendAmount DOFBlurAmount EndTime FocusDistanceEndAmount FocusDistanceStartAmount "
                "FocusInnerRangeEndAmount FocusInnerRangeStartAmount FocusOuterRangeEndAmount "
                "FocusOuterRangeStartAmount StartTime",
     .integers = "SubjectID",
     .flags = "DebugStart OffsetDistanceFromSubject Visualise"},
    {.name = "BloomBehaviorData",
     .numbers = "BloomBlurAmount BloomCurve BloomExposureScale BloomThreshold BloomTone.b BloomTone.g "
                "BloomTone.r",
     .integers = "BloomBlurPasses",
     .flags = "BloomEnabled"},
    {.name = "BloomLinearBehaviorData",
     .numbers = "BloomBlurAmountEnd BloomBlurAmountStart BloomCurveEnd BloomCurveStart BloomExposureScaleEnd "
                "BloomExposureScaleStart BloomThresholdEnd BloomThresholdStart BloomToneEnd.b BloomToneEnd.g "
                "BloomToneEnd.r BloomToneStart.b BloomToneStart.g BloomToneStart.r EndTime StartTime",
     .integers = "BloomBlurPasses"},
    {.name = "BlurLinearBehaviorData",
     .numbers = "BlurEndAmount BlurEndTime BlurStartAmount BlurStartTime",
     .flags = "DebugStart"},
    {.name = "FadeLinearBehaviorData",
     .numbers = "FadeColour.b FadeColour.g FadeColour.r FadeEndAmount FadeEndTime FadeStartAmount FadeStartTime"},
    {.name = "GradientBehaviorData",
     .numbers = "GradientAlpha GradientColour.b GradientColour.g GradientColour.r GradientHeight GradientPower"},
    {.name = "VignetteBehaviorData",
     .numbers = "VignetteColour.b VignetteColour.g VignetteColour.r VignetteInnerDistance VignetteOuterDistance "
                "VignetteUScale VignetteVScale"},
    {.name = "ToneMapperBehaviorData",
     .numbers = "FilmicToneMapperShoulder FilmicToneMapperToe ToneMapperExposureKey ToneMapperExposureScale "
                "ToneMapperExposureSpeed ToneMapperMaxLuminance ToneMapperMinLuminance ToneMapperWhiteLuminance",
     .integers = "ToneMapperAverageLuminanceBlurPasses",
     .flags = "FilmicToneMapperEnabled ToneMapperEnabled"},
    {.name = "QVMotionBlurBehaviorData",
     .numbers = "QVMotionBlurAmount QVMotionBlurMaxSampleBiasDepth QVMotionBlurMaxTextureLOD "
                "QVMotionBlurTextureLODMultiplier QVMotionBlurVelocityMultiplier",
     .integers = "QVMotionBlurSamplingLevel",
     .flags = "QVMotionBlurEnabled"},
    {.name = "QVMotionBlurLinearBehaviorData",
     .numbers = "EndBlurAmount EndTime EndVelocityMultiplier StartBlurAmount StartTime StartVelocityMultiplier",
     .flags = "DebugStart"},
    {.name = "HUDTextBehaviorData", .numbers = "Delay TimeOnScreen", .texts = "Text"},
    {.name = "ShakeV2BehaviorData",
     .numbers = "EndTime MaxShakeDistance PitchYawRollAmplitude.x PitchYawRollAmplitude.y "
                "PitchYawRollAmplitude.z PitchYawRollFrequency.x PitchYawRollFrequency.y PitchYawRollFrequency.z "
                "PositionAmplitude.x PositionAmplitude.y PositionAmplitude.z PositionFrequency.x "
                "PositionFrequency.y PositionFrequency.z StartDistance StartTime",
     .integers = "ProximitySubjectID",
     .flags = "ProximityShake Relative Smoothed TimeBasedShake TimeBasedShakeFalloff"},
    {.name = "AutoZoomBehaviorData",
     .numbers = "DelayTimer MaxFOV MinFOV SetupDistance SetupFOV ZoomInSizeThreshold ZoomInTime "
                "ZoomOutSizeThreshold ZoomOutTime",
     .integers = "SubjectID",
     .flags = "DebugCorrectZoom DebugZoomInSize DebugZoomOutSize"},
    {.name = "HumanAutoZoomBehaviorData",
     .numbers = "DelayTimer DistanceZoomOutWhenNotInShot InShotAngle InterpolationAmount_AbscissaMax "
                "InterpolationAmount_OrdinateScale MaxDistanceChange MaxOvershootDistance SetupDistance SetupFOV "
                "TimeToInterpolate ZoomOutTime",
     .integers = "InterpolationAmount_NumValues SubjectID",
     .lists = "InterpolationAmount"},
    {.name = "DeltaTimeBehaviorData",
     .numbers = "CameraTimeMultiplier GameTimeDuration GameVsCameraTime_AbscissaMax "
                "GameVsCameraTime_OrdinateScale",
     .integers = "GameVsCameraTime_NumValues",
     .flags = "ContinueAfterGameDuration",
     .lists = "GameVsCameraTime"},
    {.name = "FoVOnSpeedBehaviorData",
     .numbers = "FoVChangeRate SpeedVsFov SpeedVsFov_AbscissaMax SpeedVsFov_OrdinateScale",
     .integers = "SpeedVsFov_NumValues SubjectID"},
    {.name = "HumanLookAtBehaviorData",
     .numbers = "DelayTimer PitchInterpolateTime PitchInterpolationAmount_AbscissaMax "
                "PitchInterpolationAmount_OrdinateScale PitchMaxOvershoot YawInterpolateTime "
                "YawInterpolationAmount_AbscissaMax YawInterpolationAmount_OrdinateScale YawMaxOvershoot",
     .integers = "PitchInterpolationAmount_NumValues SubjectID YawInterpolationAmount_NumValues",
     .lists = "PitchInterpolationAmount YawInterpolationAmount"},
    {.name = "OrbitLookAtBehaviorData",
     .numbers = "HorizontalLimit OrbitLag VerticalLimit",
     .integers = "LookAtSubjectID OrbitSubjectID",
     .flags = "EnableLimits"},
    {.name = "LookAtSplineBehaviorData",
     .numbers = "Delay SplineStartTime SplineTraversalTime Transition",
     .integers = "SplineID",
     .flags = "RenderSpline"},
    {.name = "SimpleFollowSplineBehaviorData",
     .numbers = "EndEase StartEase TimeToTraverse",
     .integers = "SplineID",
     .flags = "RenderGraph RenderSpline"},
    {.name = "VelocityShakeBehaviorData",
     .numbers = "Frequency MaxAmplitude MaxVelocity MinVelocity Persistence Tau",
     .integers = "NumberOfOctaves"},
    {.name = "CollisionShakeBehaviorData",
     .numbers = "Amplitude.x Amplitude.y Amplitude.z Decay Frequency InnerDistance Lacunarity MaximumImpulse "
                "MinimumImpulse OuterDistance Roughness",
     .integers = "Octaves Seed",
     .flags = "TestSetting VisualiseShake ZoomCorrected"},
    {.name = "ShakeOnAnyCarProximityBehaviorData",
     .numbers = "Amplitude DecayRate Frequency MaxDistance MinDistance MinSpeed Persistence",
     .integers = "NumberOfOctaves"},
    {.name = "FrontendFreeCamBehaviorData",
     .numbers = "Amplitude AngularAcceleration ArcX ArcY Frequency Persistence PivotDistance",
     .integers = "NumberOfOctaves",
     .flags = "RenderDebug Shake"},
    {.name = "RaiseUpMultiCarBehaviorData",
     .numbers = "DampingAmount EllipsoidDimensions.x EllipsoidDimensions.y EllipsoidDimensions.z Offset.x "
                "Offset.y Offset.z SoftEllipsoidDimensions.x SoftEllipsoidDimensions.y SoftEllipsoidDimensions.z",
     .flags = "RenderDebug"},
    {.name = "TriggerTimelineBehaviorData", .numbers = "Delay", .texts = "TimelineName"},
    {.name = "SpringToLocationBehaviorData",
     .numbers = "Damping Mass Stiffness",
     .integers = "LookSubjectID PosSubjectID",
     .flags = "SnapToSubjectUponActivation"},
    {.name = "RandomMoveToOffsetBehaviorData",
     .numbers = "BoundingBoxMax.x BoundingBoxMax.y BoundingBoxMax.z BoundingBoxMin.x BoundingBoxMin.y "
                "BoundingBoxMin.z MaxTimeStationary MaxTimeToOffset MinTimeStationary MinTimeToOffset",
     .flags = "NonLinearLerpValue UseBezierCurve Visualise"},
    {.name = "MoveToOffsetOverTimeBehaviorData",
     .numbers = "Offset.x Offset.y Offset.z TimeToReachOffset UpdateX UpdateY UpdateZ"},
    {.name = "VariableSpeedMovementBehaviorData",
     .numbers = "Distance Duration InterpolationAmount InterpolationAmount_AbscissaMax "
                "InterpolationAmount_OrdinateScale MovementDirection.x MovementDirection.y MovementDirection.z",
     .integers = "InterpolationAmount_NumValues",
     .flags = "Relative"},
    {.name = "VariableSpeedOrbitMovementBehaviorData",
     .numbers = "Duration InterpolationAmount_OrdinateScale TotalRotationAmount",
     .integers = "InterpolationAmount_NumValues SubjectID",
     .texts = "InterpolationAmount_AbscissaMax",
     .lists = "InterpolationAmount"},
    {.name = "SpeedDistanceModificationBehaviorData",
     .numbers = "MaxDistance MinDistance SpeedForMaxDistance SpeedForMinDistance",
     .integers = "SubjectID",
     .flags = "UseHorizontalVelocity UseVerticalVelocity"},
    {.name = "NoisePositionTimeBasedBehaviorData",
     .numbers = "Amplitude.x Amplitude.y Amplitude.z EndScale EndTime Frequency Lacunarity Roughness StartScale "
                "StartTime",
     .integers = "Octaves Seed",
     .flags = "ScaleFrequency"},
    {.name = "NoiseRotationTimeBasedBehaviorData",
     .numbers = "Amplitude.x Amplitude.y Amplitude.z EndScale EndTime Frequency Lacunarity Roughness StartScale "
                "StartTime",
     .integers = "Octaves Seed",
     .flags = "ScaleFrequency ZoomCorrected"},
    {.name = "NoisePositionProximityBasedBehaviorData",
     .numbers = "Amplitude.x Amplitude.y Amplitude.z Frequency InnerDistance InnerScale Lacunarity OuterDistance "
                "OuterScale Roughness",
     .integers = "Octaves Seed Subject"},
    {.name = "NoiseRotationProximityBasedBehaviorData",
     .numbers = "Amplitude.x Amplitude.y Amplitude.z Frequency InnerDistance InnerScale Lacunarity OuterDistance "
                "OuterScale Roughness",
     .integers = "Octaves Seed Subject",
     .flags = "ZoomCorrected"},

    // Behaviours of few settings.
    {.name = "RollBehaviorData", .numbers = "RollAngle"},
    {.name = "ShakeBehaviorData", .numbers = "Amplitude Frequency Persistence", .integers = "NumberOfOctaves"},
    {.name = "ClipPlaneBehaviorData", .numbers = "Far Near"},
    {.name = "ZoomLinearBehaviorData", .numbers = "EndTime FoVEnd FoVStart StartTime"},
    {.name = "LookAtThirdsBehaviorData", .integers = "SubjectID ThirdIntersectNum", .flags = "EnableLimits"},
    {.name = "OffsetToSubjectBehaviorData", .integers = "SubjectID", .flags = "IgnoreOrientation"},
};

// The result refers to the static table, so it and the key strings in it stay valid for the whole
// run. DataRecord relies on this, since it keeps views of keys and not copies.
const Type& type(std::string_view name) {
    // A plain scan from the top that compares whole names, case included: "RollBehaviorData" is
    // found, "RollBehavior" is not. The first match wins, so a second entry with the same name
    // would never be reached. The order of the entries otherwise has no effect on the result. The
    // scan runs once for each record that is built, not for each key that is read.
    const auto found = std::ranges::find(types, name, &Type::name);
    // fatal must not return, because the next line dereferences `found`, which here would be one
    // past the last entry. The name is copied into a string because a string_view can't be
    // appended to a literal with +.
    if (found == std::end(types)) qv_base::fatal("no camera has data of this type: " + std::string(name));
    return *found;
}

}  // namespace qv_camera::data_record
